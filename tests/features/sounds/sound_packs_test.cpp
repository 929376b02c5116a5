/*
 * Feeds sound packs of many shapes, such as folders, archives and packs written by hand, through
 * the requests of a page. Packs are mostly written below outside and copied by an import into the
 * user's soundpacks folder, from where they are listed, chosen, played or loaded; some tests write
 * straight into that folder. The player is replaced by a function that notes content and volume,
 * so a test compares a list instead of listening.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QImage>
#include <atomic>
#include <thread>

#include "features/content/pack_files.h"
#include "features/sounds/sound_pack_requests.h"
#include "support/archives.h"
#include "support/test_program.h"

namespace kq {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

// packs is given the user's folder, the program's folder and a function that reads built-in speech
// sounds. That function knows a single file, and reads counts its calls.
struct SoundPackTest : testing::Test, TestProgram {
    const fs::path program = folder.path / "program", outside = folder.path / "outside";
    const SoundPacks packs{folder.path, program, [this](auto& path) -> std::optional<std::string> {
                               ++reads;
                               if (path == "/soundpacks/speech/de/a.wav") return "spoken";
                               return {};
                           }};
    int reads = 0;
    // The sounds that were played: the content of each file, and the volume.
    std::vector<std::pair<std::string, double>> played;
    std::atomic<int> reading = 0;
    bool is_one_by_one = true;

    SoundPackTest() {
        // Qualified because the fixture's own program, a path, hides the inherited one.
        add_sound_packs(router, runtime, desktop, events, packs, painter_of(TestProgram::program),
                        [this](auto& file, double volume, SoundTurn) {
                            // The counter goes above 1 if two sounds are played at once, which
                            // clears the flag for good. It is atomic because the player may run on
                            // another thread, and the sleep makes an overlap likely to show.
                            is_one_by_one &= ++reading == 1;
                            std::this_thread::sleep_for(milliseconds(10));
                            --reading;
                            played.emplace_back(read_file(file).value_or("?"), volume);
                            return Result<>();
                        });
    }
    // Returns nothing because ASSERT_TRUE needs a void function; a failed write ends this helper
    // but not the test that called it.
    void write(const fs::path& file, std::string_view content = "sound") {
        fs::create_directories(file.parent_path());
        ASSERT_TRUE(write_file(file, content));
    }
    std::string store(const char* file) { return (folder.path / "soundpacks" / file).string(); }
    Json failure(std::string channel, Json payload) {
        auto answer = ask(channel, payload);
        return answer ? *answer : Json(answer.error().text);
    }
};

TEST_F(SoundPackTest, SettingsOfOtherClientsNameTheSounds) {
    // Names are found whatever their case, so B.WAV answers to b.wav. Files with known names fill
    // in for sounds that the settings leave open: away_activated.ogg and testsound.wav get their
    // sounds that way.
    for (auto name : {"a.wav", "B.WAV", "neutral_edit.wav", "sub/deep.wav", "channel.created.wav",
                      "hello.wav", "away_activated.ogg", "testsound.wav", "whisper.list.empty.wav"})
        write(outside / name);
    // A later line counts where an earlier one is empty or names a missing file: the second Name
    // is used, and connection_connected falls to b.wav. Section names and keys ignore case, and a
    // line after a semicolon opens no section. ${ClientType} is filled in as "neutral". Entries
    // without play("...") in double quotes, unknown keys and lines under [other] are passed over.
    auto read = read_pack_settings(R"([Info]
name =
Name = Loud
author = Ann
; [soundfiles]
[SoundFiles]
CONNECTION_CONNECTED = play("missing.wav")
connection_connected = Play ( "b.wav" ) ; louder
CHANNEL_DELETED_BY_OTHER = play("missing.wav")
CHANNEL_DELETED_BY_YOU = play("a.wav")
CHANNEL_CREATED_BY_YOU = play("a.wav")
CHANNEL_EDITED_CURRENT_BY_YOU = play("a.wav")
CHANNEL_EDITED_CURRENT_BY_OTHER = play("b.wav")
SERVER_EDITED_BY_YOU = play("${ClientType}_edit.wav")
CHAT_SENT_MESSAGE = play("sub\deep.wav")
CHAT_RECEIVED_MESSAGE = play("../outside/a.wav")
YOU_WERE_BANNED = "a.wav"
SOUND_CAPTURE_MUTED = play('a.wav')
User.Joined = play("hello.wav")
NOBODY_KNOWS = play("a.wav")
[other]
STATUS_SET_AWAY = play("a.wav"))",
                                   outside);
    EXPECT_EQ(read.name, "Loud");
    EXPECT_EQ(read.author, "Ann");
    // The sound channel.created comes from the settings, a.wav, although a file
    // channel.created.wav lies beside it. Where just the BY_YOU line is usable it serves as the
    // general sound; where both are, as for channel.edited, the own one gets ".self".
    EXPECT_THAT(
        read.files,
        ElementsAre(Pair("away_activated", "away_activated.ogg"), Pair("channel.created", "a.wav"),
                    Pair("channel.deleted", "a.wav"), Pair("channel.edited", "B.WAV"),
                    Pair("channel.edited.self", "a.wav"), Pair("connection.connected", "B.WAV"),
                    Pair("message.received", "a.wav"), Pair("message.sent", "sub/deep.wav"),
                    Pair("server.edited", "neutral_edit.wav"), Pair("server.edited.self", "neutral_edit.wav"),
                    Pair("sound.test", "testsound.wav"), Pair("user.joined", "hello.wav")));
}

TEST_F(SoundPackTest, PacksAreImportedFromWhateverHoldsThem) {
    std::vector<ArchivedFile> files = {
        {"Pack/Settings.INI", "[info]\nname=Loud\n[soundfiles]\nCHAT_SENT_MESSAGE=play(\"sent.wav\")"},
        {"Pack/Sent.wav", "S"},
        {"Pack/unused.exe", "x"}};
    write(outside / "a.zip", make_archive(files));
    // A tar archive under a .zip name: the content decides how it is read, not the name.
    write(outside / "b.zip", make_archive(files, archive_write_set_format_pax));
    write(outside / "c/pack.json", R"({"name": "Soft", "version": "2"})");
    // One entry is usable here. The file of "no" is a link that leads out of the folder, and 7 is
    // no entry at all.
    write(outside / "c/mapping.json",
          R"([{"key": "x.y", "file": "s/x.wav"}, {"key": "no", "file": "no.wav"}, 7])");
    write(outside / "c/s/x.wav", "X");
    write(outside / "c/other.wav");
    fs::create_symlink("/etc/passwd", outside / "c" / "no.wav");

    auto pack = *ask("soundpack:import", {{"path", "  " + (outside / "a.zip").string()}});
    EXPECT_EQ(pack, Json({{"id", "imported-loud"},
                          {"name", "Loud"},
                          {"source", "imported"},
                          {"files", {{"message.sent", "Sent.wav"}}}}));
    desktop.chosen_files = {(outside / "b.zip").string()};
    // A payload that is no object with a path opens the file dialog, which picks b.zip. The id
    // imported-loud is taken, so six hex digits are added.
    auto second = text_at(*ask("soundpack:import", "a text is no path"), "id");
    EXPECT_THAT(second, testing::MatchesRegex("imported-loud-[0-9a-f]{6}"));
    auto soft = *ask("soundpack:import", {{"path", (outside / "c/pack.json").string()}});
    EXPECT_EQ(soft["files"], Json({{"x.y", "x.wav"}}));
    EXPECT_EQ(read_json_file(store("imported-soft"), "pack.json"),
              Json::parse(R"({"author": "Imported", "format": "fnm2", "id": "imported-soft", "name": "Soft",
                              "source": "imported", "version": "2"})"));
    // Without settings the sounds go by their file names and the pack takes the name of its
    // folder, even with a slash at the end.
    write(outside / "Bells/message.sent.wav");
    EXPECT_EQ((*ask("soundpack:import", {{"path", (outside / "Bells/").string()}}))["name"], "Bells");
    // The name comes from the folder inside the archive, "Whistles", and not from the file
    // "whistles.zip".
    write(outside / "whistles.zip", make_archive({{"Whistles/file.upload.finished.wav", "W"}}));
    EXPECT_EQ((*ask("soundpack:import", {{"path", (outside / "whistles.zip").string()}}))["name"],
              "Whistles");
    EXPECT_FALSE(fs::exists(store("imported-loud/unused.exe")));
    EXPECT_FALSE(fs::exists(store("imported-soft/no.wav"))) << "a link leads out of the pack";

    std::vector<std::string> names;
    for (auto& each : *ask("soundpack:list-imported")) names.push_back(each["name"]);
    EXPECT_THAT(names, ElementsAre("Bells", "Loud", "Loud", "Soft", "Whistles"));
    // The pack is already installed, so the program does not copy it again.
    EXPECT_EQ(text_at(*ask("soundpack:import", {{"path", store("imported-soft/x.wav")}}), "id"),
              "imported-soft");
}

TEST_F(SoundPackTest, ASingleSoundBringsNoRecordingsAlong) {
    for (auto name : {"message.sent.wav", "user.joined.wav", "talk 24.12.wav"})
        write(outside / "Downloads" / name);
    auto files = [&](const char* picked) {
        return (*ask("soundpack:import", {{"path", (outside / picked).string()}}))["files"];
    };
    const Json heard{{"message.sent", "message.sent.wav"}, {"user.joined", "user.joined.wav"}};
    // Picking one sound takes along its neighbour with a known name but not the recording "talk
    // 24.12.wav", although that name has a dot inside like a key. Picking settings.ini follows the
    // same rule; picking the folder takes all three.
    EXPECT_EQ(files("Downloads/message.sent.wav"), heard);
    EXPECT_EQ(files("Downloads").size(), 3u) << "the user has chosen the whole folder";
    write(outside / "Downloads/settings.ini", "[info]\nname=Loud");
    EXPECT_EQ(files("Downloads/settings.ini"), heard);
}

TEST_F(SoundPackTest, WhatIsNoPackSaysWhyAndLeavesNothing) {
    write(outside / "page.zip", "\n <!DOCTYPE html>");
    write(outside / "broken.zip", "PK");
    write(outside / "text.txt", "");
    write(outside / "empty/readme.txt", "");
    write(outside / "silent/settings.ini", "[info]\nname=Silent");
    write(outside / "strange/Recording 1.wav");
    write(outside / "lost/pack.json", "{}");
    write(outside / "lost/mapping.json", R"([{"key": "a", "file": "a.wav"}])");
    for (auto [source, text] : {std::pair("missing", "Pfad nicht gefunden"),
                                {"page.zip", "HTML"},
                                {"broken.zip", "ZIP-Soundpack konnte nicht entpackt werden \\("},
                                {"text.txt", "Unsupported soundpack format"},
                                {"empty", "Kein gültiges Soundpack"},
                                {"silent", "keine nutzbaren"},
                                {"strange", "keine nutzbaren"},
                                {"lost", "Keine der referenzierten"}})
        EXPECT_THAT(failure("soundpack:import", {{"path", (outside / source).string()}}).get<std::string>(),
                    testing::ContainsRegex(text));
    // No path is given and the dialog has no files, which counts as cancelled. The kind lets a
    // page tell this from a real failure.
    auto cancelled = ask("soundpack:import");
    ASSERT_FALSE(cancelled);
    EXPECT_EQ(cancelled.error(), (Error{.text = "Import abgebrochen", .kind = "import-cancelled"}));
    EXPECT_TRUE(fs::is_empty(store("")));
}

TEST_F(SoundPackTest, TheUsersChoiceHoldsWhateverBecomesOfThePack) {
    EXPECT_EQ(*ask("soundpack:get-active"), Json({{"id", "speech"}, {"persisted", false}}));
    write(store("imported-military-english/a.b.wav"));
    write(store("imported-military-english/pack.json"), R"({"catalogId": "17"})");
    // A short name finds the pack: "military" stands for the folder imported-military-english, and
    // "again" below for imported-again.
    EXPECT_EQ((*ask("soundpack:set-active", "military"))["id"], "imported-military-english");
    EXPECT_EQ((*ask("soundpack:get-active"))["catalogId"], "17");
    // The folder's name changes and nothing else. The choice still leads to the pack because
    // catalog id 17 in its pack.json stays the same.
    fs::rename(store("imported-military-english"), store("imported-again"));
    EXPECT_EQ((*ask("soundpack:get-active"))["id"], "imported-again") << "known by its catalog id";
    EXPECT_EQ((*ask("soundpack:set-active", {{"id", "not-there-yet"}}))["id"], "not-there-yet");
    ask("soundpack:set-active", "again");

    EXPECT_EQ(failure("soundpack:delete-imported", {{"id", "speech"}}), "Soundpack nicht gefunden");
    EXPECT_TRUE(ask("soundpack:delete-imported", {{"id", "imported-again"}}));
    EXPECT_EQ((*ask("soundpack:get-active"))["id"], "speech");
    std::vector<std::string> told;
    for (auto& event : events_named("soundpack:on-active-changed")) told.push_back(event["id"]);
    EXPECT_THAT(told, ElementsAre("imported-military-english", "not-there-yet", "imported-again", "speech"));

    // These names could lead to another folder. Deleting "." or ".." might take the whole store
    // along, which the check after the loop rules out.
    for (const auto& id : std::vector<std::string>{".", "..", "a/b", "a\\b", "c:", std::string(1, '\0')}) {
        EXPECT_EQ(failure("soundpack:set-active", id), "Ungültige Soundpack-ID");
        EXPECT_EQ(failure("soundpack:delete-imported", id), "Soundpack nicht gefunden");
    }
    EXPECT_TRUE(fs::exists(store("")));
}

TEST_F(SoundPackTest, ANewVersionTakesThePlaceOfTheOldOneOnlyWhenItIsWhole) {
    auto archive = [&](const char* sound) {
        write(outside / "new.zip",
              make_archive(
                  {{"settings.ini", "[info]\nname=Loud\n[soundfiles]\nCHAT_SENT_MESSAGE=play(\"a.wav\")"},
                   {"a.wav", sound}}));
        return outside / "new.zip";
    };
    ASSERT_TRUE(packs.install(archive("1"), "17"));
    ASSERT_TRUE(packs.choose("imported-loud"));
    write(outside / "broken.zip", "PK");
    EXPECT_FALSE(packs.install(outside / "broken.zip", "17"));
    EXPECT_EQ(*read_file(store("imported-loud/a.wav")), "1");
    // During an earlier update of this sound pack, the program could not delete all files of the old version.
    // These files must not disturb the next update.
    write(store(".replaced-imported-loud/imported-loud/a.wav"), "0");
    ASSERT_TRUE(packs.install(archive("2"), "17"));
    EXPECT_EQ(*read_file(store("imported-loud/a.wav")), "2");
    EXPECT_EQ(packs.active().id, "imported-loud");
    EXPECT_EQ(packs.installed().size(), 1);
    EXPECT_EQ(packs.find_by_catalog_id("17")->id, "imported-loud");
    EXPECT_FALSE(fs::exists(store(".replaced-imported-loud")));

    // The program was killed while it installed a new version. At the next start it restores the old version.
    fs::create_directory(store(".replaced-imported-loud"));
    // This is the state after a kill: the old version lies in the set-aside folder, and the new
    // one, half, has a sound but no pack.json yet.
    fs::rename(store("imported-loud"), store(".replaced-imported-loud/imported-loud"));
    NewPackFolder half(create_pack_folder(store(""), "imported-loud").value());
    write(half.path / "a.b.wav", "3");
    EXPECT_TRUE(packs.installed().empty());
    EXPECT_FALSE(fs::exists(half.path / "pack.json")) << "listing the packs leaves an unfinished one alone";
    // Restoring is the work of finish_imports and not of listing; installed() above has to report
    // nothing and change nothing. The restored pack keeps its catalog id.
    packs.finish_imports();
    EXPECT_EQ(*read_file(store("imported-loud/a.wav")), "2");
    EXPECT_EQ(packs.find_by_catalog_id("17")->id, "imported-loud");
    EXPECT_FALSE(fs::exists(store(".replaced-imported-loud")));
}

TEST_F(SoundPackTest, AnArchiveIsUnpackedIntoAFolderOfItsOwnWhateverItsName) {
    // For "...zip" the part before the extension is "..", which as a folder name would mean the
    // parent folder, so "pack" is used.
    for (auto [name, id] : {std::pair("...zip", "imported-pack"), {"Loud.zip", "imported-loud"}}) {
        write(outside / name, make_archive({{"message.sent.wav", "sound"}}));
        EXPECT_EQ((*ask("soundpack:import", {{"path", (outside / name).string()}}))["id"], id);
    }
}

TEST_F(SoundPackTest, AHugePackIsReadQuicklyAndHasAShortName) {
    std::vector<ArchivedFile> files;
    // Of these entries one is usable. The key with a million characters is refused, and the 20,000
    // added below name a file that does not exist.
    Json mapping = Json::array(
        {{{"key", std::string(1'000'000, 'k')}, {"file", "2.wav"}}, {{"key", "a.b"}, {"file", "1.wav"}}});
    for (int i = 0; i < 500; ++i) files.push_back({std::to_string(i) + ".wav", "sound"});
    for (int i = 0; i < 20'000; ++i) mapping.push_back({{"key", "x" + std::to_string(i)}, {"file", "no"}});
    files.push_back({"mapping.json", json_text(mapping)});
    files.push_back({"pack.json", json_text({{"name", "\u202e" + std::string(1'000'000, 'N')}})});
    write(outside / "big.zip", make_archive(files));
    auto pack = *ask("soundpack:import", {{"path", (outside / "big.zip").string()}});
    EXPECT_EQ(pack["files"], Json({{"a.b", "1.wav"}}));
    // The leading U+202E, which reverses the direction of writing, is taken out before the name is
    // cut to 100 characters; cutting first would leave 99.
    EXPECT_EQ(pack["name"], std::string(100, 'N'));

    // A hostile pack can contain a huge "settings.ini". The program reads that file whenever a page requests
    // the list of packs.
    std::string settings = "[info]\nname = Long\n[soundfiles]\nSOUND_PLAYBACK_MUTED = play(\"";
    // Each placeholder has 13 characters, so this one file name grows by 520,000. Unknown keys
    // then fill the text up to a million.
    for (int i = 0; i < 40'000; ++i) settings += "${clienttype}";
    settings += "\")\nSOUND_CAPTURE_MUTED = play(\"a.wav\")\n";
    for (int i = 0; settings.size() < 1'000'000; ++i) settings += std::to_string(i) + "=play(\"a.wav\")\n";
    write(store("a/settings.ini"), settings);
    write(store("a/a.wav"));
    // At twice the size, over two million characters, the settings are ignored, and the pack has
    // just the sound named after its file, b.wav.
    write(store("b/settings.ini"), settings + settings);
    write(store("b/b.wav"));
    auto start = Clock::now();
    auto packs = *ask("soundpack:list-imported");
    EXPECT_LT(Clock::now() - start, seconds(20));
    EXPECT_EQ(packs[1]["files"], Json({{"a", "a.wav"}, {"microphone.muted", "a.wav"}}));
    EXPECT_EQ(packs[0]["files"], Json({{"b", "b.wav"}}));

    // A JSON file can need twenty times its size in memory. So the program ignores descriptions that are too
    // large.
    write(store("c/pack.json"), json_text({{"name", "Huge"}, {"more", std::string(5 << 20, 'x')}}));
    write(store("c/mapping.json"), "[]");
    write(store("c/c.wav"));
    EXPECT_FALSE(json_text(*ask("soundpack:list-imported")).contains("Huge"));
}

TEST_F(SoundPackTest, APackMayBeWrittenByHand) {
    auto made = *ask("soundpack:create-folder", "  Äußerst laut! ");
    // Characters other than plain letters become hyphens, and those at the ends go: Ä vanishes, ß
    // and the blank each turn into "-".
    EXPECT_EQ(made["id"], "imported-u-erst-laut");
    EXPECT_THAT(desktop.opened_with_system, ElementsAre(made["path"].get<std::string>()));
    desktop.opens_folders = false;
    EXPECT_FALSE(ask("soundpack:open-folder"));
    write(store("imported-u-erst-laut/message.sent.wav"));
    EXPECT_EQ((*ask("soundpack:list-imported"))[0]["files"], Json({{"message.sent", "message.sent.wav"}}));

    // The user has written "mapping.json" by hand and made a mistake, so the file is no valid JSON. The
    // program must not change or delete it.
    write(store("x/a.b.wav"));
    write(store("x/pack.json"), R"({"name": "Mine"})");
    write(store("x/mapping.json"), "[{,}]");
    EXPECT_EQ((*ask("soundpack:list-imported"))[1]["files"], Json({{"a.b", "a.b.wav"}}));
    EXPECT_EQ(*read_file(store("x/mapping.json")), "[{,}]");
    EXPECT_EQ(*read_file(store("x/pack.json")), R"({"name": "Mine"})");
}

TEST_F(SoundPackTest, SoundsAreFoundInEveryKindOfPackAndPlayed) {
    write(store("mine/Sub/a.wav"), "mine");
    write(program / "soundpacks/extra/a.wav", "extra");
    write(folder.path / "secret.wav", "secret");
    auto play = [&](Json payload) { return failure("voice:play-local-sound", payload); };
    const Json ok = {{"ok", true}};
    // A backslash and other capitals still find Sub/a.wav. A volume of 0.5 becomes 50 for the
    // player.
    EXPECT_EQ(play({{"packId", "mine"}, {"file", "sub\\A.wav"}, {"volume", 0.5}}), ok);
    // The pack has no folder x, yet the sound is found by its bare file name. The text "2.5" is
    // read as a number and held at 100.
    EXPECT_EQ(play({{"packId", "extra"}, {"file", "x/a.wav"}, {"volume", "2.5"}}), ok);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(play({{"packId", "speech"}, {"file", "de/a.wav"}}), ok);
    EXPECT_EQ(reads, 1) << "the copy is used";
    EXPECT_EQ(play({{"packId", "speech"}, {"file", "a.wav"}}), ok) << "in the user's language";
    EXPECT_EQ(play({{"path", (folder.path / "secret.wav").string()}, {"volume", "loud"}}), ok);
    // These are answered with ok but never reach the player, so the list below has six entries for
    // ten calls.
    for (Json volume : {Json(0), Json(-1), Json("nan"), Json("inf")})
        EXPECT_EQ(play({{"packId", "mine"}, {"file", "sub/a.wav"}, {"volume", volume}}), ok);
    EXPECT_THAT(played, ElementsAre(Pair("mine", 50), Pair("extra", 100), Pair("spoken", 100),
                                    Pair("spoken", 100), Pair("spoken", 100), Pair("secret", 100)));
    for (auto [id, file] : {std::pair("mine", "../../secret.wav"),
                            {"..", "secret.wav"},
                            {"speech", "en/a.wav"},
                            {"mine", ""},
                            {"", "a.wav"}})
        EXPECT_EQ(play({{"packId", id}, {"file", file}}), "Sounddatei nicht gefunden") << id << file;
}

TEST_F(SoundPackTest, SoundsThatTakeLongLeaveTimeForOtherWork) {
    write(store("mine/a.wav"));
    write(store("mine/wanted.wav"), "wanted");
    // The first a.wav is already being played when "now" comes in, so wanted.wav goes ahead of the
    // two that wait, and no sound is dropped.
    for (std::string turn : {"next", "next", "next", "now"})
        runtime.spawn([this, turn]() -> Task<> {
            auto file = turn == "now" ? "wanted.wav" : "a.wav";
            CO_TRY(co_await router.dispatch("voice:play-local-sound",
                                            {{"packId", "mine"}, {"file", file}, {"turn", turn}}, "main"));
            co_return Result<>();
        });
    runtime.run_for(minutes(1));
    EXPECT_TRUE(is_one_by_one);
    EXPECT_THAT(played,
                ElementsAre(Pair("sound", 100), Pair("wanted", 100), Pair("sound", 100), Pair("sound", 100)));
}

TEST_F(SoundPackTest, PagesLoadTheFilesOfInstalledPacks) {
    write(store("my pack/sub dir/a.WAV"), "sound");
    write(folder.path / "secret.wav", "secret");
    auto load = [&](std::string path) {
        std::string answer;
        runtime.spawn([&]() -> Task<> {
            auto file = co_await router.load({"fnm-soundpack://localhost" + path});
            answer = file ? file->type + " " + file->content : file.error().text;
            co_return Result<>();
        });
        runtime.run_for(minutes(1));
        return answer;
    };
    // %20 is decoded to a blank. The part /imported may be left out, and a.wav finds a.WAV.
    EXPECT_EQ(load("/imported/my%20pack/sub%20dir/a.WAV"), "audio/wav sound");
    EXPECT_EQ(load("/my%20pack/sub%20dir/a.wav"), "audio/wav sound");
    // Twenty million pixels at one bit each make a small file that grows large when it is painted;
    // it is answered like a missing one.
    QImage huge(20'000, 1000, QImage::Format_Mono);
    huge.save(QString::fromStdString(store("my pack/cover.png")));
    // %2f becomes a slash and %00 a zero byte when decoded, so the path has to be checked after
    // decoding.
    for (auto path : {"/my%20pack/cover.png", "/imported/my%20pack/", "/imported/my%20pack", "/",
                      "/my%20pack/..%2f..%2fsecret.wav", "/..%2f/secret.wav", "/%00/secret.wav"})
        EXPECT_EQ(load(path), "Not found") << path;
}

}  // namespace
}  // namespace kq
