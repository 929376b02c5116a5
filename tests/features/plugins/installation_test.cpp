/*
 * Installs, updates and removes plugins in a temporary data folder and compares the folders on
 * disk with the list that the program returns. Most tests use the fixture: they pack an archive,
 * store it outside the plugins folder or let the fake server send it, and issue a command such as
 * `plugins:install` through `ask`. The checks cover what an update keeps, what is refused, and
 * when the user must be asked first. The last two tests call the functions directly and use child
 * processes, since they change the user or kill the program halfway.
 */
#include "features/plugins/installation.h"

#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "base/data_folder.h"
#include "features/content/archives.h"
#include "features/features.h"
#include "features/plugins/agreements.h"
#include "support/archives.h"
#include "support/test_program.h"

namespace kq {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;

// The id is also used as the name, so messages that name a plugin contain the id as written here.
std::string manifest(const std::string& id, const std::string& version, Json permissions = Json::array()) {
    return json_text({{"id", id},
                      {"name", id},
                      {"version", version},
                      {"permissions", std::move(permissions)},
                      {"entry", "main.js"}});
}

// The order of a directory listing is not defined, so the names are sorted to be comparable.
// Leftovers of an unfinished installation would show up here too.
std::vector<std::string> names_in(const fs::path& folder) {
    std::vector<std::string> names;
    for (auto& entry : fs::directory_iterator(folder)) names.push_back(entry.path().filename());
    std::ranges::sort(names);
    return names;
}

// `folder` comes from TestProgram. Base classes are set up before members, so the paths below can
// be built from it.
struct PluginInstallationTest : testing::Test, TestProgram {
    fs::path plugins = folder.path / "plugins", outside = folder.path / "outside";
    std::string served;  // the file that the catalog's server sends

    PluginInstallationTest() {
        fs::create_directories(outside);
        // Hands over the file in one piece through `receive`, so the answer's own body stays
        // empty. `served` is read at each request, so a test changes the catalog's file by
        // assigning to it.
        program.http = [this](HttpRequest request) -> Task<HttpAnswer> {
            request.receive(served, served.size());
            co_return HttpAnswer{.status = 200, .url = request.url, .headers = {}, .body = ""};
        };
        add_voice(program);
        add_plugins(program);
    }

    // The archive of a plugin, with all files in a folder "pack".
    std::string archive(const std::string& version, const std::string& id = "demo") {
        // Contains no main.js although the manifest names it as the entry. That is accepted as
        // long as the installed version has none either; if it has one, the update is refused.
        // Some tests use this to make an update fail.
        return make_archive({{"pack/manifest.json", manifest(id, version)},
                             {"pack/storage.json", "new"},
                             {"pack/sounds/a.wav", "new"},
                             {"pack/state.json", R"({"enabled": true})"}});
    }
    // The default name ends in capitals, so the installations also show that the letter case of
    // the extension does not matter.
    Result<Json> install(const std::string& bytes, const std::string& name = "x.ZIP") {
        EXPECT_TRUE(write_file(outside / name, bytes));
        return ask("plugins:install", (outside / name).string());
    }
    Result<Json> install_offer(const std::string& id,
                               const std::string& address = "https://a.example/x.zip") {
        return ask("plugins:install-from-url", {{"catalogId", id}, {"downloadUrl", address}});
    }
    // A missing file reads as "none", which keeps comparisons of joined contents readable.
    std::string file(const std::string& name) { return read_file(plugins / name).value_or("none"); }
    std::vector<std::string> folders() { return names_in(plugins); }
};

TEST_F(PluginInstallationTest, AnUpdateKeepsWhatThePluginHasStoredAndItsSwitch) {
    auto first = install(archive("1"));
    ASSERT_TRUE(first);
    // The archive brings a state.json that says it is enabled. A new plugin must start switched
    // off all the same.
    EXPECT_EQ(first->at(0)["enabled"], false) << "whatever the archive says";
    EXPECT_EQ(file("demo/storage.json"), "new");

    ASSERT_TRUE(write_file(plugins / "demo/storage.json", "own"));
    ASSERT_TRUE(write_file(plugins / "demo/sounds/b.wav", "own"));
    ASSERT_TRUE(write_plugin_switch(plugins / "demo", true));
    // The new archive does not contain this file, and it is not something the plugin has stored,
    // so the update must remove it.
    ASSERT_TRUE(write_file(plugins / "demo/old.js", ""));
    // upper and lower case do not matter in ids, so both name the same plugin
    for (auto& id : {"demo", "Demo"}) {
        // The first round updates "demo" in place. The second one brings the id "Demo", so the
        // folder must take the new spelling and still hold the stored data.
        auto updated = install(archive("2", id));
        ASSERT_TRUE(updated);
        ASSERT_EQ(updated->size(), 1);
        EXPECT_EQ(updated->at(0)["version"], "2");
        EXPECT_EQ(updated->at(0)["enabled"], true);
        EXPECT_THAT(folders(), testing::ElementsAre(id));
        const std::string place = id;
        EXPECT_EQ(file(place + "/storage.json"), "own");
        // The first sound comes from the archive, the second was added later and is kept.
        EXPECT_EQ(file(place + "/sounds/a.wav") + file(place + "/sounds/b.wav"), "newown");
        EXPECT_EQ(file(place + "/old.js"), "none");
    }

    const auto pages = folder.path / "plugin-pages";
    // A plugin's pages can have two folders of stored data, one with "~script" after the id.
    // Uninstalling must delete both.
    for (auto stored : {"Demo", "Demo~script"}) fs::create_directories(pages / stored);
    EXPECT_THAT(*ask("plugins:uninstall", "Demo"), IsEmpty());
    EXPECT_THAT(folders(), IsEmpty());
    EXPECT_THAT(names_in(pages), IsEmpty());
}

// The user can copy plugins into the folder by hand. On a case-sensitive disk, their ids may then differ only
// in upper and lower case.
TEST_F(PluginInstallationTest, OfTwoWhoseIdsDifferInLetterCaseOnlyTheRightOneIsReplaced) {
    for (std::string id : {"DEMO", "Demo", "demo"}) {
        ASSERT_TRUE(write_json_file(plugins / id, "manifest.json", *parse_json(manifest(id, "1"))));
        // Each folder stores its own name, so the check can tell which of the three has been
        // replaced or mixed up.
        ASSERT_TRUE(write_file(plugins / id / "storage.json", id));
    }
    // An exact match comes first. Had another folder been taken, its file would be missing or its
    // content would stand in the wrong place.
    ASSERT_TRUE(install(archive("2", "demo")));
    EXPECT_EQ(file("DEMO/storage.json") + file("Demo/storage.json") + file("demo/storage.json"),
              "DEMODemodemo");
    // This spelling matches none of the three exactly. One of them is replaced, so there are still
    // three folders and not four.
    ASSERT_TRUE(install(archive("2", "deMO")));
    EXPECT_EQ(folders().size(), 3) << "of several that are not quite it, only one";
}

TEST_F(PluginInstallationTest, APluginWhoseFolderIsGoneIsForgotten) {
    ASSERT_TRUE(install(archive("1")));
    ASSERT_TRUE(agree_to_plugin(folder.path, {.id = "demo"}));
    const auto pages = folder.path / "plugin-pages";
    fs::create_directories(pages / "demo");
    // Stands for a user who deletes the folder by hand. The agreement and the stored pages remain,
    // so uninstalling still has something to do.
    fs::remove_all(plugins / "demo");
    EXPECT_THAT(*ask("plugins:uninstall", "demo"), IsEmpty());
    // The agreement is gone as well: the plugin counts as new again although it asks for no
    // permissions.
    EXPECT_TRUE(new_plugin_permissions(folder.path, {.id = "demo"}));
    EXPECT_THAT(names_in(pages), IsEmpty());
    // With the folder, the agreement and the pages gone, nothing of this plugin is known any more,
    // so a second attempt is an error.
    EXPECT_THAT(ask("plugins:uninstall", "demo").error().text, HasSubstr("Plugin not found"));

    ASSERT_TRUE(install(archive("2")));
    // The manifest serves as the sign that the data folder is present. Renaming the folder then
    // acts like a disk that has been unplugged, and a removal must fail instead of taking the
    // missing folder for a deleted one.
    guard_data_folder(plugins, plugins / "demo/manifest.json", [] {});
    fs::rename(plugins, folder.path / "unplugged");
    EXPECT_FALSE(remove_plugin_folder(plugins / "demo"));
    // The guard is not part of the fixture, so it is cleared here to keep it from affecting later
    // tests.
    guard_data_folder({}, {}, {});
}

TEST_F(PluginInstallationTest, InstalledFilesAreWritableWhateverRightsTheyHad) {
    const auto source = outside / "new", sounds = source / "sounds";
    ASSERT_TRUE(unpack_archive_bytes(
        make_archive({{"manifest.json", manifest("demo", "1")}, {"sounds/a.wav", ""}}), source));
    // Opening a named pipe for reading waits until someone writes to it, so copying it like a file
    // could block the installation.
    ASSERT_EQ(::mkfifo((source / "pipe").c_str(), 0600), 0);
    // 0500 allows reading and entering but not writing. If these rights were copied, the plugin
    // could not store anything in its folder.
    for (auto& place : {sounds / "a.wav", sounds, source}) fs::permissions(place, fs::perms(0500));
    auto installed = ask("plugins:install", source.string());
    ASSERT_TRUE(installed) << installed.error().text;
    for (auto place : {"demo", "demo/sounds", "demo/sounds/a.wav"})
        EXPECT_EQ(fs::status(plugins / place).permissions() & fs::perms::owner_write, fs::perms::owner_write)
            << place;
    EXPECT_FALSE(fs::exists(plugins / "demo/pipe"));

    // The plugin's manifest is missing. Installing the plugin again repairs it.
    ASSERT_TRUE(write_file(plugins / "demo/storage.json", "own"));
    fs::remove(plugins / "demo/manifest.json");
    ASSERT_TRUE(install(archive("2")));
    // Without a manifest, the folder's name alone tells that it belongs to this plugin. Its stored
    // data must survive the repair.
    EXPECT_EQ(file("demo/storage.json"), "own");
    for (auto& place : {source, sounds})
        fs::permissions(place, fs::perms::owner_all);  // so they can be deleted
}

TEST_F(PluginInstallationTest, WhatIsRefusedChangesNothing) {
    ASSERT_TRUE(install(archive("1")));
    // Now the installed version has its entry file, so an update that lacks it is refused with
    // "fehlt seine Datei".
    ASSERT_TRUE(write_file(plugins / "demo/main.js", ""));
    std::vector<ArchivedFile> many(20'001, {"a/"});
    const auto whole = archive("2");
    // A manifest may lie at the top or one folder down, so "a/b/" is too deep. Cutting off 60
    // bytes destroys the end of the zip, where its directory is. The tar archive is named like a
    // zip, so the refusal rests on its content. The reasons are compared to make sure that each
    // archive fails for its own fault and not for another one.
    for (auto& [bytes, reason] : std::vector<std::pair<std::string, std::string>>{
             {make_archive({{"manifest.json", manifest("demo", "2")}, {"a/../../x", ""}}), "a/../../x"},
             {make_archive({{"manifest.json", manifest("demo", "2")}, {"a:x", ""}}), "a:x"},
             {make_archive(many), "zu viele"},
             {whole.substr(0, whole.size() - 60), "entpackt"},
             {make_archive({{"manifest.json", manifest("demo", "2")}}, archive_write_set_format_pax),
              "kein Archiv"},
             {make_archive({{"a.js", ""}}), "manifest.json nicht lesbar"},
             {make_archive({{"a/b/manifest.json", manifest("demo", "2")}}), "weder ganz oben noch"},
             {whole, "fehlt seine Datei"},
             {make_archive({{"manifest.json", manifest("../x", "2")}}), "Ungültige Plugin-ID"}}) {
        auto refused = install(bytes);
        ASSERT_FALSE(refused) << reason;
        EXPECT_THAT(refused.error().text, HasSubstr(reason));
    }
    EXPECT_FALSE(install(whole, "x.7z"));
    EXPECT_FALSE(ask("plugins:install", (outside / "none").string()));
    // This folder has a valid manifest but contains the plugins folder. Copying it there would
    // mean copying it into itself.
    ASSERT_TRUE(write_file(folder.path / "manifest.json", manifest("demo", "2")));
    EXPECT_FALSE(ask("plugins:install", folder.path.string())) << "the plugins lie in it";
    EXPECT_EQ(ask("plugins:list")->at(0)["version"], "1");
    // Exactly one folder may remain, so the refused attempts must also have cleared away whatever
    // they had unpacked.
    EXPECT_THAT(folders(), testing::ElementsAre("demo"));

    // Archives of other systems can contain symlinks. The program skips them and installs the other files.
    ASSERT_TRUE(install(
        make_archive({{"manifest.json", manifest("demo", "3")}, {"main.js", ""}, {"out", "", "/etc"}})));
    // `symlink_status` looks at the link itself and does not follow it to its target.
    EXPECT_FALSE(fs::exists(fs::symlink_status(plugins / "demo/out")));
}

TEST_F(PluginInstallationTest, TheFolderOfAnotherPluginIsNotTaken) {
    // The folder is named "demo" but its manifest says "other". The folder belongs to the plugin
    // in the manifest, so installing "demo" must not overwrite it.
    ASSERT_TRUE(write_json_file(plugins / "demo", "manifest.json", *parse_json(manifest("other", "1"))));
    EXPECT_THAT(install(archive("1")).error().text, HasSubstr("other"));
    fs::rename(plugins / "demo", plugins / "other");

    // The folder of plugins also contains a copy of this plugin, which the user has made. An update must
    // replace the plugin itself and not the copy. The test installs the update from a symlink to a folder.
    ASSERT_TRUE(install(archive("1")));
    // The copy has the same id in its manifest, and its name sorts before "demo", so a search that
    // took the first match would update the wrong folder.
    fs::copy(plugins / "demo", plugins / "a copy", fs::copy_options::recursive);
    ASSERT_TRUE(unpack_archive_bytes(archive("2"), outside / "new"));
    fs::create_directory_symlink(outside / "new", outside / "link");
    auto list = ask("plugins:install", (outside / "link").string());
    ASSERT_TRUE(list) << list.error().text;
    EXPECT_EQ(list->at(0)["version"], "2");
    // There are three folders but two entries, "demo" and "other": the copy is not listed as a
    // plugin of its own.
    EXPECT_EQ(list->size(), 2);
}

TEST_F(PluginInstallationTest, OnlyTheSameOfferUpdatesAPluginThatIsSwitchedOn) {
    served = archive("1");
    ASSERT_TRUE(install_offer("7"));
    ASSERT_TRUE(write_plugin_switch(plugins / "demo", true));
    served = archive("2");
    auto updated = install_offer("7");
    ASSERT_TRUE(updated);
    // The switch survives because the update comes from the same catalog entry as the installed
    // version.
    EXPECT_EQ(updated->at(0)["enabled"], true);
    EXPECT_EQ(updated->at(0)["catalogId"], "7");

    // Makes the next installation fail, to show that a failed one from offer 8 does not change the
    // recorded origin.
    ASSERT_TRUE(write_file(plugins / "demo/main.js", ""));
    EXPECT_THAT(install_offer("8").error().text, HasSubstr("fehlt seine Datei"));
    EXPECT_EQ(ask("plugins:list")->at(0)["catalogId"], "7") << "it is still the one of that offer";
    fs::remove(plugins / "demo/main.js");

    // The plugin's id is the same apart from letter case, but the offer is not the recorded one.
    // New code from elsewhere must not run until the user switches it on.
    for (auto id : {"Demo", "demo"}) {
        served = archive("3", id);
        auto foreign = install_offer(id);
        ASSERT_TRUE(foreign);
        EXPECT_EQ(foreign->at(0)["enabled"], false) << id;
    }

    EXPECT_EQ(install_offer(" ").error().text, "catalogId fehlt");
    // In turn: an unencrypted address, one without a host, another protocol, and no address at
    // all. Plain http is accepted below because it stays on the same computer.
    for (auto address : {"http://a.example/x.zip", "http:///a.example/x.zip", "ftp://a.example/x.zip", "x"})
        EXPECT_EQ(install_offer("7", address).error().text, "Ungültige Download-URL") << address;
    EXPECT_TRUE(install_offer("7", "http://127.0.0.1:80/x.zip"));
}

TEST_F(PluginInstallationTest, NothingTakesThePlaceOfAPluginUnasked) {
    // `replaces` is the id of the plugin that the user knows will be replaced. An empty text means
    // that the user expects no replacement.
    auto install_knowing = [&](const std::string& replaces) {
        return ask("plugins:install", {{"path", (outside / "x.zip").string()}, {"replaces", replaces}});
    };
    Scope page;
    // Ties pending questions to a page whose end the test controls.
    router.set_page_scope([&](auto&) { return page; });
    ASSERT_TRUE(write_file(outside / "x.zip", archive("1")));
    ASSERT_TRUE(install_knowing(""));
    ASSERT_TRUE(write_plugin_switch(plugins / "demo", true));

    served = archive("2", "Demo");
    ASSERT_TRUE(write_file(outside / "x.zip", served));
    const Json offer{{"catalogId", "7"}, {"downloadUrl", "https://a.example/x.zip"}, {"replaces", ""}};
    // Checks that the refusal names both the old and the new version, and returns the question's
    // identifier, which the answer must repeat.
    auto question_of = [](const Result<Json>& refused) {
        EXPECT_EQ(refused.error().kind, "plugin-replaces");
        EXPECT_THAT(refused.error().text, testing::AllOf(HasSubstr("demo 1"), HasSubstr("Demo 2")));
        return words_json(refused.error())["values"]["question"];
    };
    // Naming the wrong plugin is treated like naming none. An answer without "replaces" declines,
    // which is a valid answer and not an error.
    for (auto& refused : {install_knowing(""), install_knowing("other")})
        EXPECT_TRUE(ask("plugins:install-asked", {{"question", question_of(refused)}}))
            << "the user declines";
    auto question = question_of(ask("plugins:install-from-url", offer));
    EXPECT_EQ(ask("plugins:list")->size(), 1);

    // The user has agreed to install version 2. The program installs that version, although the catalog has a
    // newer one by now.
    served = archive("3", "Demo");
    // The answer names the old id, "demo", although the new version calls itself "Demo".
    const Json answer{{"question", question}, {"replaces", "demo"}};
    auto replaced = ask("plugins:install-asked", answer);
    ASSERT_TRUE(replaced);
    EXPECT_EQ(replaced->at(0)["version"], "2");
    EXPECT_THAT(folders(), testing::ElementsAre("Demo"));
    // A question can be answered once; afterwards the version that was waiting for it is gone.
    EXPECT_FALSE(ask("plugins:install-asked", answer));

    EXPECT_FALSE(install_knowing("other"));
    // One folder is the installed plugin, the other holds the version that waits for the user's
    // answer.
    EXPECT_EQ(folders().size(), 2);
    page.end();
    // Lets the runtime do the clean-up that the end of the page has set off.
    runtime.run_for(seconds(1));
    EXPECT_THAT(folders(), testing::ElementsAre("Demo")) << "the page that has asked is gone";

    ASSERT_TRUE(install_offer("7"));
    // "replaces" is empty here too, but the installed plugin now comes from offer 7, so this is an
    // ordinary update that needs no question.
    EXPECT_TRUE(ask("plugins:install-from-url", offer)) << "its own next version";
}

// Root could delete every file, so this test runs as another user.
TEST(PluginRemoval, APluginStaysWholeOrIsGone) {
    TemporaryFolder folder;
    constexpr uid_t nobody = 65534;
    const auto plugins = folder.path / "plugins", foreign = plugins / "foreign/z", own = plugins / "own/a";
    for (auto& place : {foreign, own}) {
        fs::create_directories(place);
        ASSERT_TRUE(write_file(place / "x", ""));
        ASSERT_TRUE(write_file(place.parent_path() / "manifest.json", ""));
    }
    const bool is_administrator = ::geteuid() == 0;
    // When run by root, everything needed is handed to the other user except "foreign/z". That
    // user may change the folder "foreign" but cannot delete the file inside "z", so this removal
    // has to fail.
    for (auto& place : {folder.path, plugins, foreign.parent_path(), own.parent_path(), own})
        ASSERT_TRUE(!is_administrator || ::chown(place.c_str(), nobody, nobody) == 0);
    // The owner has no right to write here, but may change that. The removal must restore the
    // right before it can delete the content.
    fs::permissions(own, fs::perms(0500));
    // The block runs in a child process, so giving up root's rights does not affect the test
    // itself. Without root, both folders belong to the current user and both removals succeed,
    // which is why `stays` must equal `is_administrator`.
    EXPECT_EXIT(
        {
            if (is_administrator && ::setuid(nobody) != 0) std::_Exit(2);
            const bool stays = !remove_plugin_folder(plugins / "foreign");
            std::_Exit(remove_plugin_folder(plugins / "own") && stays == is_administrator ? 0 : 1);
        },
        testing::ExitedWithCode(0), "");
    // Both entries must still be there: a removal that cannot finish may not take the manifest
    // away and leave half a plugin.
    if (is_administrator)
        EXPECT_EQ(names_in(plugins / "foreign"), (std::vector<std::string>{"manifest.json", "z"}));
    EXPECT_FALSE(fs::exists(plugins / "own"));
}

// Kills the program during an update, and later during a removal, each time at a different moment.
TEST(PluginUpdate, AKillLeavesOneVersionWhole) {
    TemporaryFolder folder;
    const auto plugins = folder.path / "plugins", source = folder.path / "source";
    std::vector<ArchivedFile> files{{"manifest.json", manifest("demo", "1")}};
    for (int i = 0; i < 20; ++i) files.push_back({"sounds/" + std::to_string(i), std::string(2000, 'x')});
    ASSERT_TRUE(unpack_archive_bytes(make_archive(files), source));
    // Stages a copy of the source and swaps it for the installed version, if there is one. The
    // last argument switches the plugin on, which the loop below checks after each kill.
    auto update = [&]() -> Result<> {
        auto staged = TRY(StagedPlugin::from(plugins, source));
        return staged->replace(TRY(replaced_plugin(list_installed_plugins(plugins), "demo")), true);
    };
    ASSERT_TRUE(update());
    ASSERT_TRUE(write_file(plugins / "demo/storage.json", "{}"));
    for (int moment = 0; moment < 50; ++moment) {
        // The child updates without end, so each kill hits it at work. The delay grows from 1 to
        // about 20.5 milliseconds (1000 + 397 * 49 microseconds), which spreads the kills over
        // different steps.
        const int child = ::fork();
        if (child == 0)
            for (;;) (void)update();
        std::this_thread::sleep_for(std::chrono::microseconds(1000 + 397 * moment));
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        // Does what the program would do at its next start: it completes or undoes the interrupted
        // change. Before this, the folder may be in a state between two versions.
        finish_plugin_changes(plugins);
        EXPECT_THAT(names_in(plugins), testing::ElementsAre("demo")) << moment;
        // The source provides the manifest and "sounds", the test has added storage.json, and the
        // program writes two entries itself.
        EXPECT_EQ(names_in(plugins / "demo").size(), 5) << moment;
        EXPECT_EQ(names_in(plugins / "demo/sounds").size(), 20) << moment;
        EXPECT_TRUE(read_plugin_switch(plugins / "demo")) << moment;
    }
    for (int moment = 0; moment < 50; ++moment) {
        // Puts the plugin back in case the previous round has removed it.
        ASSERT_TRUE(update());
        const int child = ::fork();
        // The child ends with `_exit`, so it does not go on with the test or run the exit handlers
        // it shares with the parent.
        if (child == 0) {
            (void)remove_plugin_folder(plugins / "demo");
            ::_exit(0);
        }
        // From 0 to 980 microseconds, so the earliest kills may come before the removal has begun
        // and later ones after it has finished.
        std::this_thread::sleep_for(std::chrono::microseconds(20 * moment));
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        finish_plugin_changes(plugins);
        // Both results are allowed, gone or still there, but if the plugin is there, none of its
        // 20 sounds may be missing.
        if (!names_in(plugins).empty()) EXPECT_EQ(names_in(plugins / "demo/sounds").size(), 20) << moment;
    }
}

}  // namespace
}  // namespace kq
