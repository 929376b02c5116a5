#include "features/files/transfers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>

#include "base/text.h"
#include "connection/connections.h"
#include "features/files/channel_files.h"
#include "features/files/channel_paths.h"
#include "server/test_server.h"
#include "support/test_program.h"

namespace kq {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

// One person on a server that moves files.
struct Transfers : testing::Test, TestProgram {
    TemporaryFolder home;
    Connections connections{registry};
    std::shared_ptr<TestServer> host = TestServer::start(runtime);
    std::shared_ptr<Tab> tab = add_tab(registry, "tab-1", "voice.example.org", "Ann", false);
    const std::string content = random_hex(300'001);

    Transfers() {
        connections.resolve = [](auto) -> Task<std::string> { co_return "127.0.0.1:9987"; };
        connections.open_socket = [this](const std::string&, DatagramReceiver receiver,
                                         auto) -> Result<DatagramSender> {
            return host->plug_in(std::move(receiver));
        };
        add_channel_files(router, registry);
        EXPECT_TRUE(host->listen());
        start_connection(connections, tab,
                         {.address = "voice.example.org", .nickname = "Ann", .identity = make_identity()});
        runtime.run_for(2s);
        emitted.clear();
    }

    template <class T>
    Result<T> wait_for(Task<T> task) {
        Result<T> result = fail("no end");
        runtime.spawn([&]() -> Task<> {
            result = co_await std::move(task);
            co_return Result<>();
        });
        runtime.run_for(60s);
        return result;
    }
    Result<Json> ask_for(const char* channel, Json payload) {
        payload.emplace("channelId", 1);
        return ask(channel, std::move(payload));
    }
    std::string text_of_file(const char* name) const {
        return read_file(home.path / name).value_or("nothing");
    }
    std::vector<std::string> local_files() const {
        std::vector<std::string> names;
        for (auto& file : fs::directory_iterator(home.path)) names.push_back(file.path().filename());
        std::ranges::sort(names);
        return names;
    }
};

TEST_F(Transfers, AFileGoesUpAndComesDownAndPagesSeeHow) {
    write_file(home.path / "song.ogg", content).value();
    EXPECT_EQ(ask_for("connection:create-channel-folder", {{"name", " /docs "}}), nullptr);
    EXPECT_EQ(ask_for("connection:upload-channel-file",
                      {{"sourcePath", home.path / "song.ogg"}, {"path", "docs/"}}),
              nullptr);
    EXPECT_EQ(host->files.read(1, "/docs/song.ogg"), content);
    auto listed = ask_for("connection:list-channel-files", {{"path", "\\docs"}}).value();
    ASSERT_EQ(listed.size(), 1u);
    EXPECT_GT(listed[0]["datetime"], 1'600'000'000);
    listed[0].erase("datetime");
    EXPECT_EQ(listed[0],
              Json({{"name", "song.ogg"}, {"path", "/docs"}, {"size", 300'001}, {"type", "file"}}));

    EXPECT_EQ(
        ask_for("connection:download-channel-file",
                {{"path", "/docs"}, {"name", "song.ogg"}, {"destinationPath", home.path / "copy.ogg"}}),
        nullptr);
    EXPECT_EQ(text_of_file("copy.ogg"), content);
    std::string course;
    for (const Json& progress : events_named("connection:on-file-transfer-progress")) {
        EXPECT_EQ(progress["path"], "/docs/song.ogg");
        auto step = progress["direction"].get<std::string>() + " " + progress["status"].get<std::string>();
        auto percent = progress["percent"].get<int>();
        if (percent == 0 || percent == 100) course += step + " " + std::to_string(percent) + ", ";
    }
    EXPECT_EQ(course,
              "upload running 0, upload running 100, upload finished 100, "
              "download running 0, download running 100, download finished 100, ");
    std::vector<std::string> sounds;
    for (const Json& sound : events_named("connection:on-sound-event")) sounds.push_back(sound["key"]);
    EXPECT_THAT(sounds, ElementsAre("file.upload.finished", "file.download.finished"));
}

TEST_F(Transfers, WhatFailsSaysWhyAndLeavesLocalFilesAlone) {
    host->files.put(1, "/there", content);
    write_file(home.path / "mine", "old").value();
    const Json down{{"name", "there"}, {"destinationPath", home.path / "mine"}};
    const Json up{{"name", "new"}, {"data", {{"__bytes", std::vector<int>(100'000, 7)}}}};
    auto& store = host->files;
    const struct {
        const char* what;
        std::function<void()> fault;
        bool upload;
        const char* error;
    } cases[] = {
        {"quota", [&] { store.quota = 300'002; }, true, "file transfer quota reached"},
        {"full disk there", [&] { store.disk_space = 1000; }, true, "no space left on the server's disk"},
        {"cut upload", [&] { store.cut_after = 1000; }, true, "file transfer canceled"},
        {"cut download", [&] { store.cut_after = 1000; }, false,
         "file transfer incomplete (1000/300001 bytes)"},
        {"no size", [&] { store.tells_sizes = false; }, false,
         "Der Server sagt nicht, wie groß die Datei ist"},
        {"full disk here", [] {}, false, "File too large"},
    };
    for (auto& [what, fault, upload, error] : cases) {
        store.quota = store.disk_space = store.cut_after = FileStore::endless;
        store.tells_sizes = true;
        emitted.clear();
        fault();
        rlimit full{100'000, RLIM_INFINITY}, usual{RLIM_INFINITY, RLIM_INFINITY};
        std::signal(SIGXFSZ, SIG_IGN);
        if (what == std::string("full disk here")) ::setrlimit(RLIMIT_FSIZE, &full);
        auto answer = upload ? ask_for("connection:upload-channel-file", up)
                             : ask_for("connection:download-channel-file", down);
        ::setrlimit(RLIMIT_FSIZE, &usual);
        ASSERT_FALSE(answer) << what;
        EXPECT_EQ(answer.error().text, error) << what;
        if (auto seen = events_named("connection:on-file-transfer-progress"); !seen.empty())
            EXPECT_EQ(seen.back()["error"], error) << what;
        EXPECT_TRUE(events_named("connection:on-sound-event").empty()) << what;
        EXPECT_EQ(text_of_file("mine"), "old") << what;
        EXPECT_THAT(local_files(), ElementsAre("mine")) << what;
        EXPECT_FALSE(store.read(1, "/new")) << what;
    }
}

TEST_F(Transfers, SmallFilesTravelAsBytesAndTheOwnAvatarIsFiledUnderItsOwner) {
    EXPECT_TRUE(wait_for(upload_bytes(tab, {.path = "/avatar"}, "face")));
    auto self = tab->session.clients.find(tab->session.own_clid);
    auto key = avatar_key_from_uid(prop_text(*self, "client_unique_identifier"));
    EXPECT_EQ(wait_for(download_bytes(tab, {.path = "/avatar_" + key.value()}, 4)), "face");
    EXPECT_EQ(wait_for(download_bytes(tab, {.path = "/avatar_" + key.value()}, 3)),
              fail("Die Datei ist zu groß"));
    EXPECT_EQ(wait_for(download_bytes(tab, {.path = "/icon_7"}, 9)).error().server_code, 2051);
    EXPECT_TRUE(wait_for(upload_bytes(tab, {.path = "/icon_7"}, "icon")));
    auto icons = wait_for(list_files(tab, {.path = "/icons/"}));
    ASSERT_EQ(icons->size(), 1u);
    EXPECT_EQ(prop_text(icons->front(), "name"), "icon_7");
    EXPECT_TRUE(wait_for(delete_file(tab, {.path = "/icon_7"})));
    EXPECT_TRUE(wait_for(list_files(tab, {.path = "/icons"}))->empty());
}

}  // namespace
}  // namespace kq
