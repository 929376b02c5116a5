/*
 * Tests signed forum data, forum accounts and badges, first as plain functions and then inside a
 * running program. The ForumTest cases let a fake forum answer the program's HTTP requests and
 * look at what comes out: answers to commands, events, commands sent to servers, stored files and
 * kept keys. The fake forum signs with the one key from forum_key(), and start() gives its public
 * half to the program, so data signed by another Signer counts as foreign. An account that should
 * exist from the beginning has to be written before start(), while a later write() acts as a
 * change by another program.
 */
#include "features/forum/forum.h"

#include <botan/pubkey.h>
#include <botan/rsa.h>
#include <botan/system_rng.h>
#include <botan/x509_key.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/data_folder.h"
#include "base/moment.h"
#include "base/text.h"
#include "features/features.h"
#include "support/full_disk.h"
#include "support/test_program.h"

namespace kq {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// The private key with which the forum signs its answers.
struct Signer {
    // Each Signer makes a new key pair, so a second Signer has a valid key that matches nothing
    // signed by the first. The key must stay declared before public_key, which is computed from
    // it.
    Botan::RSA_PrivateKey key{Botan::system_rng(), 2048};
    std::string public_key = Botan::X509::PEM_encode(key);

    // Signs the exact bytes of the text with RSA and SHA-256 in PKCS #1 v1.5 padding, which Botan
    // calls EMSA3. The result goes out as base64.
    std::string sign(const std::string& data) const {
        Botan::PK_Signer signer(key, Botan::system_rng(), "EMSA3(SHA-256)");
        auto bytes = signer.sign_message(reinterpret_cast<const std::uint8_t*>(data.data()), data.size(),
                                         Botan::system_rng());
        return base64({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    }
};
const Signer& forum_key() {
    // Made once and shared by the whole run, because making an RSA key is slow and because
    // signatures and the configured public key have to come from the same pair.
    static const Signer signer;
    return signer;
}

TEST(SignedData, CountsOnlyAsTheForumHasSignedIt) {
    // The blanks and the line break around the JSON are deliberate: the signature covers them, so
    // the trimmed copy below must fail.
    const std::string data = " {\"user_id\": 7}\n", other = Signer().public_key;
    auto proof = forum_key().sign(data);
    // Three keys in a row: a valid one that did not sign, a block that is no key, and the right
    // one last. The check passes only if neither of the first two ends the search.
    const auto keys =
        other + "-----BEGIN PUBLIC KEY-----\nrubbish\n-----END PUBLIC KEY-----\n" + forum_key().public_key;
    auto in_lines = proof;
    // A 2048-bit key gives 256 signature bytes, or 344 base64 characters with two equals signs at
    // the end. Position 70 is therefore inside the text, and the loop below takes off the padding,
    // so a proof with line breaks and no padding is accepted too.
    in_lines.insert(70, "\r\n ");
    while (in_lines.ends_with('=')) in_lines.pop_back();
    for (auto& good : {proof, in_lines, proof + "=="}) EXPECT_TRUE(is_signed_by(keys, data, good)) << good;
    EXPECT_FALSE(is_signed_by(keys, std::string(trim(data)), proof));
    EXPECT_FALSE(is_signed_by(other, data, proof));
    EXPECT_FALSE(is_signed_by("", data, proof));
    for (auto bad : {"", "-_-_", "no"}) EXPECT_FALSE(is_signed_by(keys, data, bad)) << bad;
}

TEST(SignedData, TheAnswerToARenewalIsReadOnlyWhenItIsSigned) {
    const std::string data = R"({"user_id":7})";
    const Json good{
        {"status", "ok"}, {"data", data}, {"signature", forum_key().sign(data)}, {"auth_key", " new "}};
    // Lays the changes over a good, signed answer, so each case shows the effect of just the
    // fields it names.
    auto read = [&](Json changes) {
        Json answer = good;
        answer.update(changes);
        return read_renewal(answer, forum_key().public_key);
    };
    // With data set to null, the text comes from the base64 in raw. The old signature still fits
    // because raw decodes to the same bytes. The blanks around the new key are cut off.
    auto renewed = std::get<RenewedData>(*read({{"data", nullptr}, {"raw", base64(data)}}));
    EXPECT_EQ(renewed.data, data);
    EXPECT_EQ(renewed.key, "new");
    // A code that says the login is gone wins even though these answers still carry validly signed
    // data.
    for (auto& gone : {Json{{"code", "not_logged_in"}}, {{"code", 1}, {"success", false}}})
        EXPECT_TRUE(std::holds_alternative<LoginGone>(*read(gone))) << gone;
    // Here success is false without a code, which is a plain failure and not a lost login. The
    // first case keeps the signature of other data, so it no longer fits.
    for (auto& bad : {Json{{"data", "{}"}}, {{"status", "no"}}, {{"signature", ""}}, {{"success", false}}})
        EXPECT_FALSE(read(bad)) << bad;
    EXPECT_EQ(read({{"status", "no"}, {"error_message", "Later"}}), fail("Later"));
}

TEST(ForumAccount, IsReadFromWhateverTheForumHasAnswered) {
    // Anything but an object is no account at all, while an empty object is an account with empty
    // texts and the id 0.
    EXPECT_FALSE(read_forum_account(nullptr));
    EXPECT_FALSE(read_forum_account(Json::array()));
    auto empty = *read_forum_account(Json::object());
    EXPECT_EQ(login_key_in(empty.file) + empty.data + empty.name(), "");
    EXPECT_EQ(empty.id(), 0);

    // The groups have to be a list: an object holding a 5 makes nobody premium, whereas the list
    // with 5 further down does.
    auto no_list = *read_forum_account({{"forumData", R"({"user_groups": {"chosen": 5}})"}});
    EXPECT_EQ(forum_user(no_list, Json::array())["isPremium"], false);

    // Numbers may come as texts, so "42" has to become 42. The word "none" is no mail address, so
    // the trimmed one from mail is used, and the blank avatar_url must leave no field behind.
    auto packed = base64(R"({"user_id": "42", "user_name": "Ann", "user_groups": ["3", 5],
                             "email": "none", "mail": " a@example.org ", "avatar_url": " "})");
    // Turns the text into the URL form of base64, which has to be readable as well.
    std::ranges::replace(packed, '+', '-');
    std::ranges::replace(packed, '/', '_');
    // Each better source is made useless in turn: forumData is no object, so the packed copy under
    // raw is used, and the blank auth-key gives way to key. The packed data also beats identity,
    // which is why Ann and 42 are expected and not ann and 7.
    auto account = *read_forum_account({{"forumData", "[]"},
                                        {"identity", {{"username", "ann"}, {"userId", 7}}},
                                        {"raw", {{"auth-key", "  "}, {"key", " abc "}, {"raw", packed}}}});
    EXPECT_EQ(login_key_in(account.file), "abc");
    EXPECT_EQ(forum_user(account, Json::array()), (Json{{"username", "Ann"},
                                                        {"userId", 42},
                                                        {"verified", true},
                                                        {"isStaff", false},
                                                        {"isPremium", true},
                                                        {"badges", Json::array()},
                                                        {"email", "a@example.org"}}));
}

const std::string forum = "https://forum.example.org";

Json names(const BadgeList& badges) {
    Json all = Json::array();
    for (auto& badge : badges) all.push_back(badge["name"]);
    return all;
}

TEST(Badges, AreReadFromListsOfAnyKind) {
    Badges badges;
    // The first three entries have no usable id and are dropped. The others show the conversions:
    // " 12 " becomes 12, 7.9 becomes 7, the slot 1.5 becomes 1 and the name 5 becomes "5".
    update_badges(badges,
                  {{"owned",
                    {"text",
                     {{"id", 0}},
                     {{"id", "x"}},
                     {{"id", " 12 "}, {"name", " "}, {"slug", "gold"}},
                     {{"id", 9}, {"slot", "2"}, {"slug", "early"}, {"image_url", " https://x/y.gif "}},
                     {{"id", 7.9}, {"slot", 1.5}, {"name", 5}, {"redeemed_at", "today"}}}}},
                  false, forum);
    // A missing name is taken from the slug, as with "early", but a blank one becomes "Badge 12"
    // even though there is a slug. Without a picture, the address is built from the forum and the
    // id.
    EXPECT_EQ(
        Json(badges.owned),
        (Json{{{"id", 7},
               {"name", "5"},
               {"imageUrl", forum + "/uploads/badges/badge-7.png"},
               {"slot", 1},
               {"redeemedAt", "today"}},
              {{"id", 9}, {"name", "early"}, {"imageUrl", "https://x/y.gif"}, {"slot", 2}, {"slug", "early"}},
              {{"id", 12},
               {"name", "Badge 12"},
               {"imageUrl", forum + "/uploads/badges/badge-12.png"},
               {"slug", "gold"}}}));
    // Makes 5000 entries with names of 5000 letters, about 25 million characters, of which fewer
    // than 200,000 may remain.
    update_badges(badges, {{"owned", Json(5000, {{"id", 1}, {"name", std::string(5000, 'x')}})}}, false,
                  forum);
    EXPECT_LT(json_text(badges.owned).size(), 200'000) << "no page has to carry what a service makes up";
}

TEST(Badges, ThoseOfTheStaffAreAlwaysShown) {
    // The ids run from 1 to 5 in the order of the names. Only 1 and 4 have "team" as a word of its
    // own; in "Steam" and "teamwork" it is just a part. The answer does not say what is chosen, so
    // the first two others, 2 and 3, fill the two places.
    Json answer{{"equip_max", 2}, {"badges", Json::array()}};
    int id = 0;
    for (auto name : {"Team Lead", "Steam", "teamwork", "talvori-team", "Gold"})
        answer["badges"].push_back({{"id", ++id}, {"name", name}});
    Badges badges;
    update_badges(badges, answer, false, forum);
    EXPECT_EQ(names(badges.permanent), (Json{"Team Lead", "talvori-team"}));
    EXPECT_EQ(names(badges.chosen), (Json{"Steam", "teamwork"}));
    EXPECT_EQ(badges.owned.size(), 5) << "as long as the service does not say";

    // Badge 1 is shown anyway and takes up no place, then 5 and 3 fill both, and nothing is left
    // for 2.
    EXPECT_THAT(possible_choice(badges, {1, 5, 3, 2}), ElementsAre(5, 3));
    // The id 77 is not owned and is passed over. Permanent badges come first, then the chosen ones
    // in the order given, so 5 stands before 3.
    choose_badges(badges, {5, 3, 77});
    EXPECT_EQ(names(badges.shown()), (Json{"Team Lead", "talvori-team", "Gold", "teamwork"}));
    auto read = read_stored_badges(stored_badges(badges), forum);
    EXPECT_EQ(stored_badges(*read), stored_badges(badges)) << "in the chosen order";
    // A stored limit of 0 is raised to 1. The user's id must be a whole number by type too, so 5.0
    // makes the stored badges unreadable.
    EXPECT_EQ(read_stored_badges({{"userId", 5}, {"equipMax", 0}}, forum)->most_chosen, 1);
    EXPECT_FALSE(read_stored_badges({{"userId", 5.0}}, forum));
}

TEST(Badges, TravelAsAShortText) {
    auto badge = [](int id, const char* name, const char* picture) {
        return Json{{"id", id}, {"name", name}, {"imageUrl", picture}};
    };
    EXPECT_EQ(badges_text({}), "");
    // Colons, commas and equals signs divide the text, so they may not survive in a name. Blanks
    // at the ends go and inner ones become underscores. The name ":" leaves nothing and becomes
    // "b". The picture's ending is read without its query, jpeg is shortened to jpg, and an
    // address without an ending counts as png.
    EXPECT_EQ(
        badges_text({badge(3, "Team", "https://x/team.PNG"),
                     badge(12, " Early, =Supporter ", "https://x/early.jpeg?size=64"), badge(4, ":", "x")}),
        "fnm=3:Team:png,12:Early_Supporter:jpg,4:b:png");
    // When there is too much to send, the names go first and the badges stay.
    BadgeList many(30, badge(7, "The name of a badge that many have", "x.svg"));
    EXPECT_THAT(badges_text(many), testing::StartsWith("fnm=7::svg,7::svg"));
    // Even without names, 200 badges would take 4 + 200 * 6 + 199 = 1403 characters, so here the
    // limit of 400 has to cut the text.
    many.resize(200, many[0]);
    EXPECT_EQ(badges_text(many).size(), 400);
}

// Runs the program against a fake forum. The requests collect in asked, and a test changes the
// forum's behaviour by assigning web, even while the program runs.
struct ForumTest : testing::Test, TestProgram {
    std::vector<HttpRequest> asked;
    std::function<Result<HttpAnswer>(const HttpRequest&)> web = [](auto&) {
        return HttpAnswer{.status = 200, .body = R"({"badges": [{"id": 5, "name": "Gold"}]})"};
    };

    // The first sets how long each answer takes; the second is filled in by identity() with the
    // whole seconds it measured.
    seconds web_takes{0}, identity_took{0};

    // Sets the services before add_forum() and then lets a second pass, so that work begun at the
    // start is done before a test looks.
    void start() {
        program.services = {.forum = forum, .forum_keys = forum_key().public_key};
        program.http = [this](HttpRequest request) -> Task<HttpAnswer> {
            asked.push_back(request);
            co_await runtime.sleep_for(web_takes);
            // The request is noted before the wait but answered after it, so asked may hold
            // requests still under way, and the answer comes from whatever web is by then.
            co_return web(request);
        };
        add_forum(program);
        runtime.run_for(seconds(1));
    }
    // Builds an account file as the forum would sign it. Despite its name, data_age holds a point
    // in time in milliseconds: for an age of 25 hours it lies 90,000,000 before now.
    static Json account(std::string name = "Ann", std::int64_t hours_old = 0) {
        auto data = json_text({{"user_id", 7},
                               {"user_name", name},
                               {"badges", {{{"id", 1}, {"name", "Old"}}}},
                               {"data_age", unix_milliseconds() - hours_old * 3'600'000}});
        // The proof belongs to this very text, so the data is passed on as a string and not as
        // JSON that would be written out again.
        return {
            {"forumData", data}, {"forumProof", forum_key().sign(data)}, {"raw", {{"auth-key", "secret"}}}};
    }
    // Writing null stands for a logout by another program. A failed ASSERT leaves only this
    // function, not the test that called it.
    void write(const Json& file) { ASSERT_TRUE(write_json_file(folder.path, "forum.json", file)); }
    // Returns the commands about the user's badges that servers have received since the last call.
    std::vector<std::string> told() {
        // Commands about other things are thrown away here, so a test that needs them has to read
        // them before calling told().
        std::erase_if(commands, [](auto& command) { return !command.contains("client_badges"); });
        return std::exchange(commands, {});
    }
    // Asks for the signed data as a connection would and returns it parsed, or null if there is
    // none.
    Json identity() {
        Json found;
        runtime.spawn([&, begun = runtime.now()]() -> Task<> {
            auto [data, proof] = co_await connections.forum_identity();
            identity_took = std::chrono::duration_cast<seconds>(runtime.now() - begun);
            found = parse_json(data).value_or(Json());
            // Data and proof come as a pair: a proof without data, or data without its proof,
            // would be of no use to a server.
            EXPECT_EQ(data.empty(), proof.empty());
            co_return Result<>();
        });
        // The coroutine writes to locals of this function, so it has to finish within this time.
        // The 30 seconds also let a renewal in the background end before the next call.
        runtime.run_for(seconds(30));
        return found;
    }
};

TEST_F(ForumTest, AfterALoginTheBadgesAreShownOnAllServers) {
    start();
    open_tab("a");
    auto b = open_tab("b");
    auto form = account();
    // The same fake forum serves both addresses: badge requests get the current list, and the
    // others get the signed login, which still names the old badge.
    web = [&](const HttpRequest& request) {
        if (request.url.contains("badges"))
            return HttpAnswer{.status = 200, .body = R"({"badges": [{"id": 5, "name": "Gold"}]})"};
        return HttpAnswer{.status = 200,
                          .body = json_text({{"user_id", 7},
                                             {"data", form["forumData"]},
                                             {"sign", form["forumProof"]},
                                             {"key", "secret"}})};
    };
    // The answer to the login carries the name as typed, while forum:get-identity further down
    // gives the name from the signed data.
    Json identity{{"username", "ann & bob"}, {"userId", 7}, {"verified", true}};
    EXPECT_EQ(ask("forum:login", {{"username", "ann & bob"}, {"password", "pa=ss"}}), identity);
    EXPECT_EQ(asked[0].url, forum + "/?web-api/v1/login");
    // Name and password are escaped, so an ampersand or an equals sign in them cannot begin
    // another field of the form.
    EXPECT_THAT(*asked[0].body,
                testing::StartsWith("username=ann%20%26%20bob&password=pa%3Dss&remember=true&device_id="));
    // Both tabs are told twice: first the badge from the signed data, then the one from the badge
    // list. The order between the tabs is left open.
    EXPECT_THAT(told(), testing::UnorderedElementsAre("clientupdate client_badges=fnm=1:Old:png",
                                                      "clientupdate client_badges=fnm=1:Old:png",
                                                      "clientupdate client_badges=fnm=5:Gold:png",
                                                      "clientupdate client_badges=fnm=5:Gold:png"));
    EXPECT_EQ(events_named("forum:on-identity-changed").back()["badges"][0]["name"], "Gold");
    EXPECT_EQ((*ask("forum:get-identity"))["username"], "Ann");

    b->begin_login();  // the tab logs in again, so the program must send the user's badges again
    // Calls the hooks by hand for tab b alone, so just one command may follow and tab a hears
    // nothing.
    for (auto& hook : connections.login_hooks) hook(b);
    runtime.run_for(seconds(1));
    EXPECT_THAT(told(), ElementsAre("clientupdate client_badges=fnm=5:Gold:png"));

    EXPECT_EQ(ask("forum:logout"), Json());
    // The property without a value clears the badges, once on each of the two servers.
    EXPECT_THAT(told(), ElementsAre("clientupdate client_badges", "clientupdate client_badges"));
    EXPECT_EQ(events_named("forum:on-identity-changed").back(), Json());
    EXPECT_EQ(ask("forum:get-badges-state"), Json());
    EXPECT_FALSE(fs::exists(folder.path / "forum-badges.json"));
    EXPECT_EQ(ask("forum:sync-badges"), fail("Forum-Login erforderlich für Abzeichen"));
}

TEST_F(ForumTest, TheDesktopKeepsTheKeyWhereItCan) {
    start();
    auto file = [&] { return *read_file(folder.path / "forum.json"); };
    // The key also hides in this base64 copy, where a search for the plain word would not find it,
    // so the file is searched for both.
    const auto copy = base64(R"({"key": "secret"})");
    web = [&](auto&) {
        return HttpAnswer{.status = 200,
                          .body = json_text({{"data", "{}"}, {"auth-key", "secret"}, {"raw", copy}})};
    };
    // With the key store open, the file must hold neither form of the key. With it locked, the key
    // has to stay in the file, or it would be lost. The badge request needs it in both cases.
    for (bool is_locked : {false, true}) {
        secrets.is_locked = is_locked;
        ASSERT_TRUE(ask("forum:login", {{"username", "ann"}, {"password", "x"}}));
        EXPECT_EQ(file().contains("secret"), is_locked);
        EXPECT_EQ(file().contains(copy), is_locked);
        EXPECT_TRUE(ask("forum:sync-badges"));
        EXPECT_THAT(*asked.back().body, HasSubstr(R"("auth_key":"secret")"));
    }
    // This login puts the key into the store alone. Locked afterwards, the store is the only place
    // that has it, so the request must report the lock and not a missing login.
    secrets.is_locked = false;
    ASSERT_TRUE(ask("forum:login", {{"username", "ann"}, {"password", "x"}}));
    secrets.is_locked = true;
    EXPECT_EQ(ask("forum:sync-badges").error().key, "failure.forumKeyLocked");
    secrets.is_locked = false;
    ASSERT_TRUE(ask("forum:logout"));
    EXPECT_THAT(secrets.kept, IsEmpty());
}

TEST_F(ForumTest, TheUserCanLogOutAndInOnAFullDisk) {
    write(account());
    start();
    web = [&](auto&) {
        auto form = account("Bob");
        return HttpAnswer{
            .status = 200,
            .body =
                json_text({{"data", form["forumData"]}, {"sign", form["forumProof"]}, {"key", "secret"}})};
    };
    auto name = [&] { return text_at(*ask("forum:get-identity"), "username"); };
    {
        // The disk counts as full until the end of this block, so logout and login have to work
        // from memory.
        FullDisk disk;
        EXPECT_EQ(ask("forum:logout"), Json());
        EXPECT_EQ(ask("forum:get-identity"), Json());
        EXPECT_TRUE(ask("forum:login", {{"username", "bob"}, {"password", "x"}}));
        EXPECT_EQ(name(), "Bob");
        // The old account must already be gone from the file although the new one cannot be
        // written yet; otherwise a restart now would bring Ann back.
        EXPECT_TRUE(read_json_file(folder.path, "forum.json").is_null());
    }
    // With room on the disk again, the waiting account has to be written without another command.
    runtime.run_for(seconds(10));
    EXPECT_EQ(name(), "Bob");
    EXPECT_EQ(read_forum_account(read_json_file(folder.path, "forum.json"))->name(), "Bob");
    EXPECT_EQ(secrets.kept.size(), 1u);
}

TEST_F(ForumTest, AnUnpluggedDiskDoesNotLogTheUserOut) {
    write(account());
    write_file(folder.path / "mark", "this one").value();
    // The mark file tells the real data folder from an empty mount point: while it is missing, a
    // missing forum.json does not count as a logout.
    guard_data_folder(folder.path, folder.path / "mark", [] {});
    start();
    auto changes = events_named("forum:on-identity-changed").size();
    TemporaryFolder elsewhere;
    fs::rename(folder.path, elsewhere.path / "unplugged");
    fs::create_directory(folder.path);  // simulates an unplugged disk: its mount point is an empty folder
    runtime.run_for(seconds(5));
    EXPECT_EQ(text_at(*ask("forum:get-identity"), "username"), "Ann");
    // Removes an empty folder only and throws otherwise, so the test also fails if the program has
    // written into the mount point.
    fs::remove(folder.path);
    fs::rename(elsewhere.path / "unplugged", folder.path);
    runtime.run_for(seconds(5));
    EXPECT_EQ(events_named("forum:on-identity-changed").size(), changes);
    // The guard is not part of the fixture and would stay in force for later tests, so it is taken
    // off here.
    guard_data_folder({}, {}, {});
}

TEST_F(ForumTest, AFailedLoginLeavesEverythingAsItIs) {
    write(account());
    start();
    // A message from the forum is shown with its line breaks turned into blanks and the invisible
    // direction mark removed. The second case repeats the password in escaped form, %2B for the
    // plus sign, so a general text replaces it.
    const std::tuple<Result<HttpAnswer>, const char*> cases[] = {
        {HttpAnswer{.status = 200, .body = R"({"status": "error", "error_message": "Wrong name"})"},
         "Wrong name"},
        {HttpAnswer{.status = 200,
                    .body = R"({"status": "error", "error": "no such login: ?p=pass%2Bword"})"},
         "Forum-Login fehlgeschlagen"},
        {HttpAnswer{.status = 200}, "Forum: ungültige Antwort (200)"},
        {HttpAnswer{.status = 200, .body = R"({"status": "error", "message": "Bob\nhas no\u202e account"})"},
         "Bob has no account"},
        {HttpAnswer{.status = 403, .body = R"({"status": "error"})"}, "Forum-Login fehlgeschlagen"},
        {HttpAnswer{.status = 500, .body = "{}"}, "Forum-Login fehlgeschlagen"},
        {HttpAnswer{.status = 302, .body = "<html>"}, "Forum: ungültige Antwort (302)"},
        {std::unexpected(http_timeout), "Forum antwortet zu langsam"},
        {fail("Could not resolve host"), "Forum ist gerade nicht zu erreichen"}};
    for (auto& [answer, reason] : cases) {
        web = [&](auto&) { return answer; };
        EXPECT_EQ(ask("forum:login", {{"username", "bob"}, {"password", "pass+word"}}), fail(reason));
    }
    for (auto& request : asked) EXPECT_EQ(request.redirects, 0) << "the password stays with the forum";
    EXPECT_EQ((*ask("forum:get-identity"))["username"], "Ann");
}

TEST_F(ForumTest, ChangesOfTheFileByOtherProgramsAreNoticed) {
    write(account());
    start();
    EXPECT_THAT(asked, IsEmpty()) << "what was there before is no news";
    auto changes = [&] { return events_named("forum:on-identity-changed").size(); };
    write(account("Bob"));
    runtime.run_for(seconds(2));
    EXPECT_EQ(events_named("forum:on-identity-changed").back()["username"], "Bob");
    EXPECT_THAT(*asked.at(0).body, HasSubstr(R"("action":"sync")"));
    auto before = changes();
    // Cuts the JSON off in the middle, as a reader might find it while another program is still
    // writing.
    ASSERT_TRUE(write_file(folder.path / "forum.json", R"({"forumData": )"));
    runtime.run_for(seconds(2));
    EXPECT_EQ(changes(), before) << "half a file is no logout";
    write(nullptr);
    runtime.run_for(seconds(2));
    EXPECT_EQ(events_named("forum:on-identity-changed").back(), Json());
}

TEST_F(ForumTest, BadgesAreChosenAndRedeemed) {
    write(account());
    start();
    // A 3.0 is refused as an id, and nine badges are more than one choice may hold. All of this is
    // decided before any request goes out.
    for (auto& [ids, reason] : {std::pair<Json, const char*>{nullptr, "badgeIds fehlt"},
                                {{3, 3.0}, "Ungültige Abzeichen-ID"},
                                {{0}, "Ungültige Abzeichen-ID"},
                                {{1, 2, 3, 4, 5, 6, 7, 8, 9}, "Zu viele Abzeichen"}})
        EXPECT_EQ(ask("forum:equip-badges", {{"badgeIds", ids}}), fail(reason));
    EXPECT_EQ(ask("forum:redeem-badge", {{"code", " "}}), fail("Code fehlt"));
    EXPECT_THAT(asked, IsEmpty());

    web = [](auto&) {
        return HttpAnswer{.status = 200,
                          .body = R"({"owned": [{"id": 1, "name": "Old"}, {"id": 5, "name": "Gold"}],
                                      "badges": [{"id": 1, "name": "Old"}], "redeemed": {"id": 5}})"};
    };
    EXPECT_EQ((*ask("forum:redeem-badge", {{"code", " GOLD-7 "}}))["redeemed"]["id"], 5);
    EXPECT_EQ(*asked.back().body, R"({"action":"redeem","auth_key":"secret","code":"GOLD-7"})");
    // The answer names only "Old" as chosen, yet "Gold" comes first in the view: the order the
    // user asked for counts, not the list sent back.
    auto view = ask("forum:equip-badges", {{"badgeIds", {5, 1}}});
    EXPECT_EQ((*view)["badges"][0]["name"], "Gold");
    EXPECT_EQ(*asked.back().body, R"({"action":"equip","auth_key":"secret","badge_ids":[5,1]})");
    EXPECT_EQ((*ask("forum:get-badges-state"))["badges"], (*view)["badges"]);

    // An error text that repeats the login key, here "secret", is replaced by a general one. A
    // status of 500 is a failure even if the body says ok.
    const std::tuple<HttpAnswer, const char*> refusals[] = {
        {{.status = 200, .body = R"({"ok": false, "error": "Used already"})"}, "Used already"},
        {{.status = 200, .body = R"({"ok": false, "error": "No such key: secret"})"},
         "Abzeichen-API-Fehler (200)"},
        {{.status = 307, .body = "{}"}, "Abzeichen-API-Fehler (307)"},
        {{.status = 500, .body = R"({"ok": true})"}, "Abzeichen-API-Fehler (500)"},
        {{.status = 502, .body = "<html>"}, "Abzeichen-API: ungültige Antwort (502)"}};
    for (auto& [answer, reason] : refusals) {
        web = [&](auto&) { return answer; };
        EXPECT_EQ(ask("forum:redeem-badge", {{"code", "x"}}), fail(reason));
    }
    EXPECT_EQ((*ask("forum:get-badges-state"))["badges"], (*view)["badges"]);
}

TEST_F(ForumTest, TheIdentityIsRenewedAfterADay) {
    start();
    EXPECT_EQ(identity(), Json()) << "nobody is logged in";
    // At 23 hours the data is still less than a day old and is handed out as it is.
    write(account("Ann", 23));
    EXPECT_EQ(identity()["user_name"], "Ann");
    asked.clear();

    bool is_gone = false;
    auto fresh = account("Fresh");
    web = [&](const HttpRequest& request) {
        if (request.url.contains("badges")) return HttpAnswer{.status = 200};
        if (is_gone) return HttpAnswer{.status = 200, .body = R"({"code": "not_logged_in"})"};
        return HttpAnswer{.status = 200,
                          .body = json_text({{"status", "ok"},
                                             {"data", fresh["forumData"]},
                                             {"sign", fresh["forumProof"]},
                                             {"key", "newer"}})};
    };
    write(account("Ann", 25));
    // The forum now takes 8 seconds. The data of 25 hours is handed out within 2 while the renewal
    // goes on, and the next call gets its result.
    web_takes = seconds(8);
    EXPECT_EQ(identity()["user_name"], "Ann");
    EXPECT_LE(identity_took, seconds(2)) << "a reconnect must not wait for the forum";
    EXPECT_EQ(identity()["user_name"], "Fresh") << "it has been renewed meanwhile";
    web_takes = seconds(0);
    EXPECT_THAT(secrets.kept, ElementsAre(testing::Pair(testing::_, "newer")));

    is_gone = true;
    // Old data remains usable for two days: at 47 hours it is still given out although the forum
    // calls the login gone, and at 49 hours it is not, and the user is logged out.
    write(account("Ann", 47));
    EXPECT_EQ(identity()["user_name"], "Ann") << "good for another hour";
    write(account("Ann", 49));
    EXPECT_EQ(identity(), Json());
    EXPECT_EQ(ask("forum:get-identity"), Json());

    // The file is emptied while the request is under way. Data of 47 hours would otherwise still
    // do, so null shows that the logout is noticed after the wait.
    web = [&](auto&) {
        write(nullptr);
        return HttpAnswer{.status = 503};
    };
    write(account("Ann", 47));
    EXPECT_EQ(identity(), Json()) << "the user has logged out while the forum took its time";

    // The data is fresh, but another key has signed it, so it is not handed out as an identity.
    // The account itself stays, since the forum never said that the login is gone.
    auto forged = account();
    forged["forumProof"] = Signer().sign(forged["forumData"]);
    web = [](auto&) { return HttpAnswer{.status = 503}; };
    write(forged);
    EXPECT_EQ(identity(), Json());
    EXPECT_NE(ask("forum:get-identity"), Json()) << "a forum that is down logs nobody out";
}

TEST_F(ForumTest, ThePasswordAndTheKeyGoNowhereInClear) {
    start();
    program.services.forum = "http://forum.example.org";
    AccountFile account_file(runtime, settings, secrets);
    // A second Forum, built by hand with the http address, shares the recording program.http, so a
    // request from it would show up in asked.
    Forum open(account_file, registry, program.http, program.services);
    Result<Json> answer;
    write(account());
    runtime.spawn([&]() -> Task<> {
        answer = co_await open.log_in("ann", "x");
        EXPECT_FALSE(answer);
        answer = co_await open.sync_badges();
        co_return Result<>();
    });
    // The run is kept to 100 milliseconds because the forum added by start() could otherwise
    // notice the written file and put a sync request of its own into asked.
    asked.clear();
    runtime.run_for(milliseconds(100));
    EXPECT_EQ(answer, fail("Abzeichen-API ist nur über https erreichbar"));
    EXPECT_THAT(asked, IsEmpty());
}

}  // namespace
}  // namespace kq
