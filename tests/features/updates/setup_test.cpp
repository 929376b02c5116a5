#include "features/updates/setup.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QCryptographicHash>
#include <csignal>

#include "support/archives.h"
#include "support/temporary_folder.h"

namespace kq {
namespace {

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

// Like the real one, the played "pkexec" passes on nothing that it has inherited.
TEST(Setup, RunsOnceTheSystemHasAgreed) {
    TemporaryFolder home;
    auto script = [&](const std::string& name, const std::string& text) {
        write_file(home.path / name, "#!/bin/bash\ncd '" + home.path.string() + "'\n" + text).value();
        fs::permissions(home.path / name, fs::perms::owner_all);
        return home.path / name;
    };
    const std::string path = std::getenv("PATH");
    ::setenv("PATH", (home.path.string() + ":" + path).c_str(), 1);
    const std::string pass_on =
        "sleep 1.5; for file in /proc/$$/fd/*; do [ ${file##*/} -lt 3 ] || eval \"exec ${file##*/}>&-\"; "
        "done; "
        "exec \"$@\"";
    const std::string refused =
        "Update abgebrochen: Die Administratorrechte für die Installation wurden nicht erteilt.";
    const struct {
        const char* what;
        std::string pkexec;  // "" = as the user
        std::string setup, error;
    } cases[] = {
        {"as the user", "", "echo $* >ran; exec sleep 3", ""},
        {"at once", "", "echo $* >ran", ""},
        {"with the password", pass_on, "echo $* >ran; exec sleep 3", ""},
        {"another took its place meanwhile", "echo x >>packed; " + pass_on, "echo $* >ran",
         "Installer konnte nicht gestartet werden (1)."},
        {"without it", "sleep 1.5; exit 126", "echo $* >ran", refused},
        {"with a wrong one", "exit 127", "echo $* >ran", refused},
        {"it fails", "", "exit 3", "Installer konnte nicht gestartet werden (3)."},
    };
    for (const auto& [what, pkexec, setup, error] : cases) {
        fs::remove(home.path / "ran");
        if (!pkexec.empty()) script("pkexec", pkexec);
        auto program = script("talvorikq-setup", setup);
        std::optional<PackedSetup> packed;
        if (!pkexec.empty()) {
            auto bytes =
                make_archive({{program.filename(), *read_file(program)}}, archive_write_set_format_pax);
            write_file(home.path / "packed", bytes).value();
            packed = {home.path / "packed", QCryptographicHash::hash({bytes.data(), qsizetype(bytes.size())},
                                                                     QCryptographicHash::Sha256)
                                                .toHex()
                                                .toStdString()};
        }
        auto started = start_setup(program, packed);
        EXPECT_EQ(started ? "" : started.error().text, error) << what;
        EXPECT_EQ(read_file(home.path / "ran").value_or(""), error.empty() ? "/P /R /UPDATE\n" : "") << what;
    }
    ::setenv("PATH", path.c_str(), 1);
    auto started = start_setup(home.path / "missing");
    ASSERT_FALSE(started);
    EXPECT_THAT(started.error().text, testing::HasSubstr("No such file"));
}

// Only root can play him.
TEST(Setup, AnotherUserCannotPretendToBeOne) {
    if (::getuid() != 0) GTEST_SKIP();
    for (uid_t user : {0, 65534}) {
        auto process = ::fork();
        if (process == 0) {
            if (::setuid(user) == 0) ::execl("/bin/sleep", "/tmp/new/setup", "9", nullptr);
            ::_exit(1);
        }
        for (int i = 0; i < 100 && !is_at_work("/tmp/new"); ++i) ::usleep(user == 0 ? 10'000 : 1'000);
        EXPECT_EQ(is_at_work("/tmp/new"), user == 0);
        ::kill(process, SIGKILL);
        ::waitpid(process, nullptr, 0);
    }
}

}  // namespace
}  // namespace kq
