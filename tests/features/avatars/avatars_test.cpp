/*
 * Uploads, deletes and fetches avatars through the requests that pages use, against a fake server
 * that keeps files. The fixture logs in once. The tests then change the files of the server in
 * `host`, the state of the tab or the permission, and look at the answers. `asked_for_files` shows
 * whether the program downloaded a file or used a copy that it had kept. Setting the tab to
 * disconnected rules out a download, so an avatar that still loads must come from a kept copy.
 */
#include <QBuffer>
#include <QImage>

#include "base/translations.h"
#include "features/avatars/avatar_image.h"
#include "features/features.h"
#include "features/files/channel_paths.h"
#include "features/permissions/permissions.h"
#include "features/pictures/person_on_server.h"
#include "session/notifications.h"
#include "session/properties.h"

namespace kq {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

Json photo(int side) {
    QImage image(side, side, QImage::Format_RGB32);
    image.fill(Qt::blue);
    QBuffer buffer;
    buffer.open(QIODevice::WriteOnly);
    image.save(&buffer, "PNG");
    return Json::binary({buffer.data().begin(), buffer.data().end()});
}

struct AvatarsTest : testing::Test, PersonOnServer {
    AvatarsTest() {
        // The tests compare German texts, so the language is set first. The permissions are added
        // as well, because `allow` sends a notification about them.
        set_locale("de");
        add_avatars(program);
        add_permissions(program);
        log_in();
    }
    std::string own_property(const std::string& key) {
        return prop_text(*tab->session.clients.find(tab->session.own_clid), key);
    }
    Json resolve(std::string unique_id, std::string hash) {
        return ask("connection:resolve-avatar", {{"uniqueId", unique_id}, {"avatarHash", hash}}).value();
    }
    // Sets the largest allowed size of an avatar. The server sends it to the user as a permission.
    void allow(std::int64_t bytes) {
        // The notification names a permission by its number, so the number is looked up by name
        // first. The task only makes progress inside run_for below. Without that call, the old
        // limit would still hold when the test goes on.
        runtime.spawn([this, bytes]() -> Task<> {
            auto rows = CO_TRY(
                co_await send_request(tab, "permidgetbyname", {{"permsid", "i_client_max_avatar_filesize"}}));
            handle_notification(
                *tab, {"notifyclientneededpermissions",
                       {{"permid", prop_text(rows.at(0), "permid")}, {"permvalue", std::to_string(bytes)}}});
            co_return Result<>();
        });
        runtime.run_for(seconds(1));
    }
};

TEST_F(AvatarsTest, TheUsersOwnAvatarIsUploadedAndDeleted) {
    auto answer = ask("connection:upload-avatar", {{"data", photo(1000)}}).value();
    const std::string hash = answer["avatarHash"];
    EXPECT_THAT(answer["avatarUrl"], StartsWith("data:image/jpeg;base64,"));
    EXPECT_EQ(own_property("client_flag_avatar"), hash);
    auto unique_id = own_property("client_unique_identifier");
    EXPECT_EQ(resolve(unique_id, hash), Json({{"status", "loaded"}, {"url", answer["avatarUrl"]}}));
    EXPECT_TRUE(asked_for_files.empty());  // the program has the user's own avatar, so it downloads nothing

    EXPECT_EQ(ask("connection:delete-avatar"), nullptr);
    EXPECT_EQ(own_property("client_flag_avatar"), "");
    EXPECT_EQ(ask("connection:delete-avatar"), nullptr)
        << "the server may have lost the file, and not the sign of it";
}

TEST_F(AvatarsTest, OthersAreFetchedOnce) {
    // The server names the file after a key that is computed from the unique id, so the file and
    // the request must use the same id.
    const std::string unique_id = "QmVuIEJlbiBCZW4gQmVuIEI=",
                      file = "/avatar_" + *avatar_key_from_uid(unique_id);
    const std::string hash = avatar_hash("GIF89a");
    const Json loaded{{"status", "loaded"}, {"url", avatar_url("GIF89a")}};
    // A failed download must not be remembered, because the same request has to succeed once the
    // file is there.
    EXPECT_THAT(resolve(unique_id, hash)["errorMessage"], "file not found");
    host->files.put(0, file, "GIF89a");
    EXPECT_EQ(resolve(unique_id, hash), loaded);
    EXPECT_EQ(resolve(unique_id, hash), loaded);
    // One download failed and one succeeded. The third request was answered from the copy.
    EXPECT_EQ(asked_for_files.size(), 2u);
    host->files.put(0, file, "");
    // An unknown hash leads to a new download, which finds an empty file. The copy for the old
    // hash stays, as the next lines show without a connection.
    EXPECT_EQ(resolve(unique_id, "new hash"), Json({{"status", "empty"}}));
    tab->session.state = TabState::disconnected;
    EXPECT_EQ(resolve(unique_id, hash), loaded);
    for (auto [who, which] : {std::pair(unique_id, "third"), {unique_id, " "}, {"", "hash"}, {"!", "hash"}})
        EXPECT_EQ(resolve(who, which), Json({{"status", "empty"}}));
}

TEST_F(AvatarsTest, AnAvatarWithAWrongHashIsNotKeptForOtherServers) {
    const std::string unique_id = "QmVuIEJlbiBCZW4gQmVuIEI=", hash = avatar_hash("GIF89a");
    host->files.put(0, "/avatar_" + *avatar_key_from_uid(unique_id), "GIF89a of somebody else");
    // The picture is shown although its bytes do not match the hash. It must not be kept under
    // that hash, or another server that names the same hash would show the wrong picture.
    EXPECT_EQ(resolve(unique_id, hash)["status"], "loaded");
    tab->session.state = TabState::disconnected;
    EXPECT_EQ(resolve(unique_id, hash), Json({{"status", "empty"}}));
}

TEST_F(AvatarsTest, ThePermissionSetsTheLimit) {
    auto upload = [&] { return ask("connection:upload-avatar", {{"data", photo(1000)}}); };
    // Zero and negative limits forbid avatars, except -1, which means that there is no limit.
    for (int none : {0, -7}) {
        allow(none);
        EXPECT_THAT(upload().error().text, StartsWith("Avatar-Upload nicht erlaubt"));
        // pages translate this key into the user's language
        EXPECT_EQ(upload().error().key, "failure.avatarNotAllowed");
    }
    allow(100);
    EXPECT_THAT(upload().error().text, AllOf(StartsWith("Avatar zu groß"), HasSubstr("erlaubt 100 B")));
    EXPECT_EQ(upload().error().key, "failure.avatarTooLarge");
    EXPECT_EQ(own_property("client_flag_avatar"), "");
    // The program never scales down animated pictures, even if they are too large.
    std::vector<std::uint8_t> animation(300'000);
    // This copies the six letters and the zero byte that ends them. The rest stays zero, so the
    // program can recognise an animation only by the beginning.
    std::ranges::copy("GIF89a", animation.begin());
    auto animated = [&] { return ask("connection:upload-avatar", {{"data", Json::binary(animation)}}); };
    allow(200'000);
    // The sizes are in units of 1024 bytes: 300000 / 1024 is 293.0, and 200000 / 1024 is 195.3.
    EXPECT_THAT(animated().error().text, HasSubstr("nach Skalierung 293.0 KiB, erlaubt 195.3 KiB"));
    allow(-1);
    EXPECT_TRUE(animated());
}

}  // namespace
}  // namespace kq
