#pragma once

#include "base/services.h"
#include "connection/connections.h"
#include "features/forum/account_file.h"
#include "features/forum/badges.h"
#include "features/forum/signed_data.h"
#include "runtime/http.h"
#include "runtime/shared_answers.h"

namespace kq {

// What the user does with his account at the forum: he logs in, and shows who he is and his badges on the
// servers that he visits. Runtime thread only; lives as long as the program.
class Forum {
  public:
    Forum(AccountFile& account, TabRegistry& tabs, Http http, const Services& services);

    Task<Json> log_in(std::string name, std::string password);
    // For a server. What has aged is renewed; empty when a server would not take it.
    boost::asio::awaitable<ForumIdentity> identity();
    Json service() const;  // for our pages
    // Whether the forum has signed this.
    bool has_signed(const std::string& data, const std::string& proof) const;

    // For our pages; null when nobody is logged in.
    boost::asio::awaitable<Json> user();
    boost::asio::awaitable<Json> badges();

    // Ask the badge service. What it answers is kept and shown on all servers, and comes back as
    // badges_view().
    Task<Json> sync_badges();
    Task<Json> redeem_badge(std::string code);
    Task<Json> choose_badges(std::vector<std::int64_t> ids);

    // After the login to a server.
    void show_badges(std::shared_ptr<Tab> tab);

  private:
    boost::asio::awaitable<std::optional<ForumAccount>> read();
    Task<Json> ask_for_badges(Json question);
    std::string device_id() const;
    Task<Renewal> ask_for_renewal();
    Task<ForumIdentity> renew(ForumAccount old, bool is_usable);
    void take_account();
    void set_badges(std::optional<Badges> badges);
    void show_badges_on(const std::shared_ptr<Tab>& tab) const;

    AccountFile& account;
    TabRegistry& tabs;
    Runtime& runtime;
    const Http http;
    const std::string address, keys;  // of the forum, and with which it signs
    std::optional<Badges> known;      // of whoever is logged in
    Saver<Json> stored;
    Turns asking{1};  // each answer builds on the one before
    SharedAnswers<ForumIdentity> renewing;
};

}  // namespace kq
