#include "features/updates/setup.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "base/system_error.h"
#include "base/text.h"
#include "support/archives.h"
#include "support/temporary_folder.h"

namespace kq {
namespace {

// Waits until a shell script has written its output to this file, and returns the output. The shell creates
// the file before the script writes to it, so the function also waits while the file is empty.
std::string written_by_shell(const fs::path& file) {
    for (int i = 0; i < 500 && read_file(file).value_or("").empty(); ++i) ::usleep(10'000);
    return read_file(file).value_or("");
}

TEST(Setup, ComesOnlyFromAnArchiveThatIsWholeAndClear) {
    TemporaryFolder home;
    const std::string script = "#!/bin/sh\n", name = "talvorikq-setup";
    const struct {
        const char* what;
        std::vector<ArchivedFile> files;
        std::string error;
    } cases[] = {
        {"good", {{"./"}, {"./TalvoriKQ-Setup-4.3.5.run", script}, {"data/talvorikq-setup", "x"}}, ""},
        {"none", {{"setup", script}, {"data/" + name, script}, {name + "/"}}, "Setup fehlt im Update-Archiv"},
        {"two", {{name, script}, {name + "-old", script}}, "Das Update-Archiv enthält mehrere Setups"},
        {"the setup is a link", {{name, "", "/bin/sh"}}, "Das Archiv enthält Unerlaubtes (talvorikq-setup)"},
        {"a link beside it", {{name, script}, {"data", "", "/etc"}}, "Das Archiv enthält Unerlaubtes (data)"},
        {"out of the folder", {{name, script}, {"../x", "x"}}, "Das Archiv enthält Unerlaubtes (../x)"},
        {"to another place", {{name, script}, {"/tmp/x", "x"}}, "Das Archiv enthält Unerlaubtes (/tmp/x)"},
    };
    for (const auto& [what, files, error] : cases) {
        const auto folder = home.path / "new";
        auto setup = unpack_update(make_archive(files, archive_write_set_format_pax), folder);
        EXPECT_EQ(setup ? "" : setup.error().text, error) << what;
        EXPECT_EQ(fs::exists(folder), setup.has_value()) << what;
        if (setup) {
            EXPECT_EQ(*setup, folder / "TalvoriKQ-Setup-4.3.5.run");
            EXPECT_EQ(fs::status(folder).permissions(), fs::perms::owner_all);
        }
        fs::remove_all(folder);
    }
    EXPECT_EQ(std::distance(fs::directory_iterator(home.path), {}), 0);
}

TEST(Setup, AFullDiskLeavesNothingBehind) {
    TemporaryFolder home;
    const auto archive = make_archive({{"talvorikq-setup", std::string(100'000, 'x')}});
    rlimit full{50'000, RLIM_INFINITY}, usual{RLIM_INFINITY, RLIM_INFINITY};
    std::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &full);
    auto setup = unpack_update(archive, home.path / "new");
    ::setrlimit(RLIMIT_FSIZE, &usual);
    ASSERT_FALSE(setup);
    EXPECT_EQ(setup.error().text, "File too large");
    EXPECT_FALSE(fs::exists(home.path / "new"));
}

TEST(Setup, OfTheUserRunsOnWithoutUs) {
    TemporaryFolder home;
    const fs::path setup = home.path / "talvorikq-setup";
    for (auto [what, text, error] : {std::tuple("long", "echo $* >ran; exec sleep 3", ""),
                                     {"short", "echo $* >ran", ""},
                                     {"bad", "exit 3", "Installer konnte nicht gestartet werden (3)."}}) {
        fs::remove(home.path / "ran");
        write_file(setup, "#!/bin/sh\ncd '" + home.path.string() + "'\n" + text).value();
        fs::permissions(setup, fs::perms::owner_all);
        auto started = start_setup(setup);
        EXPECT_EQ(started ? "" : started.error().text, error) << what;
        if (started) EXPECT_EQ(written_by_shell(home.path / "ran"), "/P /R /UPDATE\n") << what;
    }
    auto started = start_setup(home.path / "missing");
    ASSERT_FALSE(started);
    EXPECT_THAT(started.error().text, testing::HasSubstr("No such file"));
}

// Replaces "pkexec" by a fake one, which runs the real helper script with a key for tests. Like the real
// "pkexec", it closes all file descriptors except the three standard ones.
struct ForAll : testing::Test {
    TemporaryFolder home;
    const std::string path = std::getenv("PATH");
    std::string signature;

    ForAll() {
        ::setenv("APPIMAGE", (home.path / "bin/talvori-kq").c_str(), 1);
        ::setenv("PATH", (home.path.string() + ":" + path).c_str(), 1);
        script("pkexec", "exec \"$@\" 3>&- 4>&- 5>&- 6>&- 7>&- 8>&- 9>&-");
        // Replaces the program by a script. When the update starts the program again, the script records the
        // arguments.
        script("bin/talvori-kq", "echo \"$*\" >\"$(dirname \"$0\")/../again\"");
        run("cd " + home.path.string() + " && openssl genpkey -algorithm ed25519 -out private.pem");
        auto helper = *read_file("src/features/updates/install-update.in");
        replace_all(helper, "@KQ_UPDATE_KEY@",
                    run("openssl pkey -in " + (home.path / "private.pem").string() +
                        " -pubout -outform DER | tail -c 32 | base64 -w0"));
        put("libexec/talvori-kq/install-update", helper);
    }
    ~ForAll() override {
        ::unsetenv("APPIMAGE");
        ::setenv("PATH", path.c_str(), 1);
    }
    void put(const fs::path& name, const std::string& text) {
        fs::create_directories((home.path / name).parent_path());
        write_file(home.path / name, text).value();
        fs::permissions(home.path / name, fs::perms::owner_all);
    }
    void script(const fs::path& name, const std::string& text) { put(name, "#!/bin/sh\n" + text + "\n"); }
    static std::string run(const std::string& command) {
        std::string output;
        auto* pipe = ::popen((command + " 2>/dev/null").c_str(), "r");
        for (int letter; (letter = std::fgetc(pipe)) != EOF;) output += char(letter);
        EXPECT_EQ(::pclose(pipe), 0) << command;
        return output;
    }
    // Packs the update and signs it. The setup is not executable, as if the disk were mounted with "noexec".
    fs::path pack(const std::string& setup) {
        script("new/talvorikq-setup", setup);
        fs::permissions(home.path / "new/talvorikq-setup", fs::perms::owner_read | fs::perms::owner_write);
        run("cd " + home.path.string() +
            " && tar -czf packed -C new . && printf 'talvori-kq linux x64 4.9.0 %s' $(sha256sum packed | cut "
            "-d' ' -f1) >text");
        signature = run("cd " + home.path.string() +
                        " && openssl pkeyutl -sign -rawin -inkey private.pem -in text | base64 -w0");
        return home.path / "packed";
    }
    // The program ends after it has started the installation, so this function runs it in a child process.
    std::string install(const fs::path& packed, const std::string& version = "4.9.0") {
        auto process = ::fork();
        if (process == 0) {
            auto done = install_for_all(packed, version, signature);
            write_file(home.path / "answer", done ? "begun" : done.error().text).value();
            ::_exit(0);
        }
        ::waitpid(process, nullptr, 0);
        return *read_file(home.path / "answer");
    }
    std::string again() { return written_by_shell(home.path / "again"); }
};

TEST_F(ForAll, TheProgramComesBackAfterTheSetupAndSaysWhatWentWrong) {
    ASSERT_TRUE(is_installed_for_all() || ::getuid() != 0);
    const auto ran = "echo $* >" + (home.path / "ran").string() + "; sleep 0.3; ";
    EXPECT_EQ(install(pack(ran)), "begun");
    EXPECT_EQ(again(), "--update-end=\n");
    EXPECT_EQ(*read_file(home.path / "ran"), "/P /R /UPDATE\n");
    fs::remove(home.path / "again");
    EXPECT_EQ(install(pack(ran + "echo 'The disk is full' >&2; exit 1")), "begun");
    EXPECT_EQ(again(), "--update-end=The disk is full\n");
}

TEST_F(ForAll, OnlyAnUnchangedSignedSetupRuns) {
    const auto packed = pack("touch " + (home.path / "ran").string());
    const std::string not_started = "Installer konnte nicht gestartet werden";
    EXPECT_THAT(install(packed, "4.9.1"), testing::StartsWith(not_started));
    auto bytes = *read_file(packed);
    // another program changes the file with the update while the user types the password
    write_file(packed, bytes + "x").value();
    EXPECT_THAT(install(packed), testing::StartsWith(not_started));
    write_file(packed, bytes).value();
    signature[0] = signature[0] == 'A' ? 'B' : 'A';
    EXPECT_THAT(install(packed), testing::StartsWith(not_started));
    signature = "";
    EXPECT_THAT(install(packed), testing::StartsWith(not_started));
    script("head", "echo \"head: error writing 'standard output': No space left on device\" >&2; exit 1");
    EXPECT_EQ(install(packed), system_error(ENOSPC).error().text);
    for (auto refusal : {"exit 126", "exit 127"}) {
        script("pkexec", refusal);
        EXPECT_THAT(install(packed), testing::HasSubstr("Administratorrechte"));
    }
    script("pkexec", "echo 'Error creating textual authentication agent: Error opening ...' >&2; exit 127");
    EXPECT_THAT(install(packed), testing::HasSubstr("Polkit-Agenten"));
    EXPECT_FALSE(fs::exists(home.path / "ran"));
    EXPECT_FALSE(fs::exists(home.path / "again"));
}

TEST_F(ForAll, NothingRunsNorRemainsOnceTheProgramThatAskedHasGone) {
    script("mktemp", "exec /usr/bin/mktemp -d " + (home.path / "copy.XXXXXX").string());
    const auto packed = pack("touch " + (home.path / "ran").string());
    const auto helper = (home.path / "libexec/talvori-kq/install-update").string();
    run(helper + " 4.9.0 " + signature + " <" + packed.string() + " | true");
    EXPECT_FALSE(fs::exists(home.path / "ran"));
    for (auto& each : fs::directory_iterator(home.path))
        EXPECT_FALSE(each.path().filename().string().starts_with("copy.")) << each.path();
}

// The disk was full during the package manager's last installation, so that installation is incomplete. The
// update's setup script must repair it first. The package manager in this test is a fake.
TEST_F(ForAll, AnInterruptedInstallationIsMendedFirstAndAFailureTellsItsReason) {
    put("new/setup", *read_file("src/features/updates/talvorikq-setup"));
    for (auto debian : {"12", "13"}) put("new/it_1~deb" + std::string(debian) + "_amd64.deb", "");
    const auto mended = (home.path / "mended").string(), setup = (home.path / "new/setup").string();
    script("dpkg", "touch " + mended);
    script("apt-get", "[ $1 != install ] || [ -e " + mended + " ]");
    run(setup);
    script("apt-get", "echo \"W: old\ndpkg: error in $PWD/new.deb:\nDisk full\" >&2; exit 1");
    EXPECT_EQ(run(setup + " 2>&1 || true"), "dpkg: error in new.deb:\nDisk full\n");

    // Another program has locked the package manager. The setup script has already waited for the end of the
    // lock. So it reports the error and does not try again.
    const auto locked = "E: Could not get lock /var/lib/dpkg/lock-frontend. It is held by process 7 (apt)\n";
    script("apt-get",
           "[ $2 != --simulate ] || exit 0; echo . >>" + mended + "; printf '" + locked + "' >&2; exit 1");
    EXPECT_EQ(run(setup + " 2>&1 || true"), locked);
    EXPECT_EQ(read_file(mended), ".\n");
}

// An upgrade of Debian renames libraries, and the old ones can conflict with the new ones. The update may
// remove old libraries, but no other packages, and no library that the user has installed on purpose.
TEST_F(ForAll, AnUpdateTakesAwayOnlyLibrariesThatNobodyHasChosen) {
    put("new/setup", *read_file("src/features/updates/talvorikq-setup"));
    for (auto debian : {"12", "13"}) put("new/it_1~deb" + std::string(debian) + "_amd64.deb", "");
    script("apt-mark", "[ $2 = libmine ] || echo $2");
    for (auto [gone, may_go] : {std::pair("", true),
                                {"libarchive13 libcurl4:i386", true},
                                {"libarchive13 libmine", false},
                                {"libarchive13 gnome", false}}) {
        script("apt-get", "[ $2 = --simulate ] || exec echo \"$*\" >" + (home.path / "asked").string() +
                              "\nfor each in " + gone + "; do echo \"Remv $each [1.0]\"; done");
        run((home.path / "new/setup").string());
        EXPECT_EQ(!read_file(home.path / "asked")->contains("--no-remove"), may_go) << gone;
    }
}

TEST(Setup, SeesWhoHasLockedAFile) {
    TemporaryFolder folder;
    const fs::path file = folder.path / "lock";
    EXPECT_FALSE(is_locked(file));
    write_file(file, "").value();
    EXPECT_FALSE(is_locked(file));
    int open_file = ::open(file.c_str(), O_RDWR);
    EXPECT_EQ(::lockf(open_file, F_TLOCK, 0), 0);
    EXPECT_TRUE(is_locked(file));
    ::close(open_file);
    EXPECT_FALSE(is_locked(file));
}

// Only root can start a process as another user, so other users skip this test.
TEST(Setup, AProcessOfAnotherUserDoesNotCountAsOne) {
    if (::getuid() != 0) GTEST_SKIP();
    for (uid_t user : {0, 65534}) {
        auto process = ::fork();
        if (process == 0) {
            if (::setuid(user) == 0) ::execl("/bin/sleep", "/tmp/new/setup", "9", nullptr);
            ::_exit(1);
        }
        for (int i = 0; i < 100 && !is_folder_in_use("/tmp/new"); ++i) ::usleep(user == 0 ? 10'000 : 1'000);
        EXPECT_EQ(is_folder_in_use("/tmp/new"), user == 0);
        ::kill(process, SIGKILL);
        ::waitpid(process, nullptr, 0);
    }
}

}  // namespace
}  // namespace kq
