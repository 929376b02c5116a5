#include "features/plugins/files.h"

#include "base/text.h"
#include "features/plugins/paths.h"
#include "support/temporary_folder.h"

namespace kq {
namespace {

struct PluginFilesTest : testing::Test {
    TemporaryFolder temporary;
    const fs::path root = fs::canonical(temporary.path), folder = root / "plugins/Demo";
    PluginFiles files{folder, {root / "music", root / "linked"}};

    PluginFilesTest() {
        fs::create_directories(folder / "sub");
        fs::create_directories(root / "plugins/Demo2");
        fs::create_directories(root / "music/album");
        for (auto place : {"plugins/Demo/manifest.json", "plugins/Demo/state.json", "plugins/Demo2/a.txt",
                           "music/album/b.txt", "secret.txt"})
            EXPECT_TRUE(write_file(root / place, "old"));
        fs::create_symlink(root / "secret.txt", folder / "leak");
        fs::create_symlink(root, folder / "up");
        fs::create_symlink(root / "new.txt", folder / "future");
        fs::create_symlink("sub", folder / "inner");
        fs::create_symlink(root / "secret.txt", root / "music/album/leak");
        fs::create_symlink("b.txt", root / "music/album/same");
        fs::create_symlink(root / "music/album", root / "linked");
    }

    // Makes a file call. Returns "ok" with the answer, or the error's code.
    std::string call(std::string_view op, Json arguments) {
        auto result = call_plugin_files(files, op, arguments);
        if (!result) return result.error().kind.empty() ? "failed" : std::string(result.error().kind);
        return "ok " + json_text(*result);
    }
    std::string write(std::string path) { return call("fs.writeFile", {{"path", path}, {"data", "bmV3"}}); }
    std::string content(const fs::path& file) { return read_file(root / file).value_or("none"); }
};

TEST_F(PluginFilesTest, ReadAndWriteOnlyWhereThePluginMay) {
    const struct {
        std::string path;
        const char *read, *written;
    } cases[] = {
        {"  ", "ENOENT", "ENOENT"},
        {"none.txt", "ENOENT", "ok null"},
        {"none/a.txt", "ENOENT", "ENOENT"},
        {"sub\\..\\.\\sub/a.txt", "ENOENT", "ok null"},
        {(root / "PLUGINS/demo/b.txt").string(), "ENOENT", "ok null"},
        {"file://" + (folder / "c.txt").string(), "ENOENT", "ok null"},
        {"inner/d.txt", "ENOENT", "ok null"},
        {"sub", "EIO", "EIO"},
        {"manifest.json", "ok \"b2xk\"", "EACCES"},
        {"sub/../STATE.json", "ENOENT", "EACCES"},
        {std::string("state.json\0x", 12), "ok \"b2xk\"", "EACCES"},
        {"..\\Demo2\\a.txt", "EACCES", "EACCES"},
        {(root / "plugins/Demo2/a.txt").string(), "EACCES", "EACCES"},
        {"/etc/passwd", "EACCES", "EACCES"},
        {"leak", "EACCES", "EACCES"},
        {"up/secret.txt", "EACCES", "EACCES"},
        {"future", "EACCES", "EACCES"},
        {(root / "music/album/b.txt").string(), "ok \"b2xk\"", "EACCES"},
        {(root / "music/../secret.txt").string(), "EACCES", "EACCES"},
        {(root / "music/album/leak").string(), "ok \"b2xk\"", "EACCES"},
        {(root / "music/album/same").string(), "ok \"b2xk\"", "EACCES"},
        {(root / "linked/b.txt").string(), "ok \"b2xk\"", "EACCES"},
        {(root / "linked/leak").string(), "ok \"b2xk\"", "EACCES"},
    };
    for (auto& [path, read, written] : cases) {
        EXPECT_EQ(call("fs.readFile", {{"path", path}}), read) << path;
        EXPECT_EQ(write(path), written) << path;
    }
    EXPECT_EQ(content("plugins/Demo/sub/a.txt"), "new");
    EXPECT_EQ(content("plugins/Demo/b.txt"), "new");
    EXPECT_EQ(content("plugins/Demo/c.txt"), "new");
    EXPECT_EQ(content("plugins/Demo/sub/d.txt"), "new");
    EXPECT_EQ(content("new.txt"), "none");
    EXPECT_EQ(content("secret.txt"), "old");
    EXPECT_EQ(call_plugin_files(files, "fs.readFile", {{"path", "../x"}}).error().text,
              "EACCES: Zugriff außerhalb des Plugin-Ordners verweigert, '" +
                  path_for_plugin(root / "plugins/x") + "'");
    EXPECT_EQ(call_plugin_files(files, "fs.readFile", {{"path", "sub/x"}}).error().text,
              "ENOENT: No such file or directory, '" + path_for_plugin(folder) + "\\sub\\x'");
}

TEST_F(PluginFilesTest, TheClientsOwnFilesStayWhateverThePluginTries) {
    write("mine.json");
    for (auto op : {"fs.unlink", "fs.rm", "fs.appendFile", "fs.mkdir"})
        EXPECT_EQ(call(op, {{"path", "manifest.json"}}), "EACCES") << op;
    for (auto op : {"fs.rename", "fs.copyFile"})
        EXPECT_EQ(call(op, {{"from", "mine.json"}, {"to", "./state.json"}}), "EACCES") << op;
    EXPECT_EQ(call("fs.rename", {{"from", "manifest.json"}, {"to", "away.json"}}), "EACCES");
    for (auto path : {".", "../demo", "sub/.."}) {
        EXPECT_EQ(call("fs.rm", {{"path", path}, {"recursive", true}, {"force", true}}), "EACCES");
        EXPECT_EQ(call("fs.rename", {{"from", path}, {"to", "sub/x"}}), "EACCES");
    }
    EXPECT_EQ(content("plugins/Demo/manifest.json"), "old");
    EXPECT_EQ(content("plugins/Demo/state.json"), "old");
}

TEST_F(PluginFilesTest, FoldersAndFilesAreMadeListedMovedAndRemoved) {
    EXPECT_EQ(call("fs.mkdir", {{"path", "a/b"}}), "ENOENT");
    EXPECT_EQ(call("fs.mkdir", {{"path", "a/b"}, {"recursive", true}}), "ok null");
    EXPECT_EQ(call("fs.mkdir", {{"path", "a/b"}, {"recursive", true}}), "ok null");
    EXPECT_EQ(call("fs.mkdir", {{"path", "a/b"}}), "EEXIST");
    EXPECT_EQ(call("fs.mkdir", {{"path", "."}, {"recursive", true}}), "ok null");
    for (auto name : {"a/b.txt", "a/a.txt", "a/A.txt"}) EXPECT_EQ(write(name), "ok null");
    EXPECT_EQ(call("fs.appendFile", {{"path", "a/b.txt"}, {"data", "ZXI="}}), "ok null");
    EXPECT_EQ(content("plugins/Demo/a/b.txt"), "newer");
    fs::create_symlink("b", folder / "a/link");
    auto entry = [](const char* name, bool file, bool directory) {
        return Json{{"name", name}, {"isFile", file}, {"isDirectory", directory}};
    };
    EXPECT_EQ(call_plugin_files(files, "fs.readdir", {{"path", "a"}}),
              Json({entry("A.txt", true, false), entry("a.txt", true, false), entry("b", false, true),
                    entry("b.txt", true, false), entry("link", false, false)}));

    EXPECT_EQ(call("fs.rename", {{"from", "a/b.txt"}, {"to", "a/a.txt"}}), "ok null");
    EXPECT_EQ(call("fs.copyFile", {{"from", (root / "music/album/b.txt").string()}, {"to", "a/A.txt"}}),
              "ok null");
    EXPECT_EQ(content("plugins/Demo/a/a.txt") + content("plugins/Demo/a/A.txt"), "newerold");
    EXPECT_EQ(call("fs.exists", {{"path", "a/b.txt"}}), "ok false");
    EXPECT_EQ(call("fs.exists", {{"path", "a/a.txt"}}), "ok true");
    EXPECT_EQ(call("fs.exists", {{"path", "/etc"}}), "ok false");
    EXPECT_EQ(call("fs.exists", Json()), "ENOENT");

    EXPECT_EQ(call("fs.unlink", {{"path", "up"}}), "ok null");  // deletes the symlink, not its target
    EXPECT_EQ(call("fs.rm", {{"path", "a"}}), "EIO");
    EXPECT_EQ(call("fs.rm", {{"path", "a"}, {"recursive", true}}), "ok null");
    EXPECT_EQ(call("fs.rm", {{"path", "a"}}), "ENOENT");
    EXPECT_EQ(call("fs.rm", {{"path", "a"}, {"force", true}}), "ok null");
    EXPECT_EQ(call("fs.fly", {{"path", "a"}}), "failed");
    EXPECT_EQ(content("secret.txt"), "old");
}

TEST_F(PluginFilesTest, ExistingFilesStayIfThePluginAsksForThat) {
    auto write_new = [&](const char* path) {
        return call("fs.writeFile", {{"path", path}, {"data", "bmV3"}, {"exclusive", true}});
    };
    EXPECT_EQ(write_new("sub/a"), "ok null");
    EXPECT_EQ(call("fs.appendFile", {{"path", "sub/a"}, {"data", "ZXI="}}), "ok null");
    EXPECT_EQ(write_new("sub/a"), "EEXIST");
    EXPECT_EQ(write_new("none/a"), "ENOENT");
    auto copy_to = [&](const char* to) {
        return call("fs.copyFile", {{"from", "state.json"}, {"to", to}, {"keepExisting", true}});
    };
    EXPECT_EQ(copy_to("sub/a"), "ok null");
    EXPECT_EQ(copy_to("sub/b"), "ok null");
    EXPECT_EQ(content("plugins/Demo/sub/a") + content("plugins/Demo/sub/b"), "newerold");
}

TEST_F(PluginFilesTest, TellsSizeAndTimes) {
    fs::last_write_time(
        folder / "state.json",
        std::chrono::file_clock::from_sys(std::chrono::sys_seconds(std::chrono::seconds(1'600'000'000))));
    auto record = call_plugin_files(files, "fs.stat", {{"path", "state.json"}});
    ASSERT_TRUE(record);
    EXPECT_EQ((*record)["size"], 3);
    EXPECT_EQ((*record)["isFile"], true);
    EXPECT_EQ((*record)["mtimeMs"], 1'600'000'000'000.0);
    EXPECT_GT((*record)["birthtimeMs"], 1'700'000'000'000.0);
}

TEST_F(PluginFilesTest, BytesAreStrictBase64) {
    for (auto data : {"YQ", "YQ= =", "YR==", "Y-==", "YQ==\n"}) {
        auto result = call_plugin_files(files, "fs.writeFile", {{"path", "a"}, {"data", data}});
        ASSERT_FALSE(result) << data;
        EXPECT_EQ(result.error().kind, "");
    }
    EXPECT_EQ(content("plugins/Demo/a"), "none");
    EXPECT_EQ(plugin_digest({{"data", "YWJj"}, {"alg", "SHA-1"}}), "qZk+NkcGgWq6PiVxeFDCbJzQ2J0=");
    EXPECT_EQ(plugin_digest({{"data", ""}, {"alg", "md5"}}), "1B2M2Y8AsgTpgAmY7PhCfg==");
    EXPECT_EQ(plugin_digest({{"data", ""}, {"alg", "Sha_1"}}).error().text,
              "Digest method not supported: sha_1");
}

TEST_F(PluginFilesTest, StorageKeepsValuesByNameAndHoldsOnlySoMuch) {
    auto get = [&](const char* key) { return json_text(read_plugin_storage(folder, {{"key", key}})); };
    EXPECT_EQ(get("a"), R"({"found":false})");
    EXPECT_TRUE(write_file(folder / "storage.json", "[1]"));
    EXPECT_EQ(get("a"), R"({"found":false})");
    EXPECT_TRUE(write_plugin_storage(folder, {{"key", "a"}}));
    EXPECT_TRUE(write_plugin_storage(folder, {{"key", ""}, {"value", {{"b", 1}}}}));
    EXPECT_EQ(get("a"), R"({"found":true,"value":null})");
    EXPECT_EQ(get(""), R"({"found":true,"value":{"b":1}})");

    auto full = write_plugin_storage(folder, {{"key", "a"}, {"value", std::string(17 << 20, 'x')}});
    EXPECT_EQ(full.error().kind, "EIO");
    EXPECT_EQ(get("a"), R"({"found":true,"value":null})");
    // Both values have the same key, so the second one replaces the first one. Only the second one counts
    // towards the size limit.
    for (char letter : {'x', 'y'})
        EXPECT_TRUE(write_plugin_storage(folder, {{"key", "a"}, {"value", std::string(9 << 20, letter)}}));
    EXPECT_FALSE(write_plugin_storage(folder, {{"key", "b"}, {"value", std::string(9 << 20, 'z')}}));

    fs::remove(folder / "storage.json");
    EXPECT_TRUE(write_file(root / "secret.json", R"({"a": 1})"));
    fs::create_symlink(root / "secret.json", folder / "storage.json");
    EXPECT_EQ(get("a"), R"({"found":false})");
    EXPECT_EQ(write_plugin_storage(folder, {{"key", "b"}}).error().kind, "EACCES");
}

}  // namespace
}  // namespace kq
