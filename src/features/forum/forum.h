#pragma once

#include "base/services.h"
#include "connection/connections.h"
#include "features/forum/account_file.h"
#include "features/forum/badges.h"
#include "features/forum/signed_data.h"
#include "runtime/http.h"
#include "runtime/single_flight.h"

namespace kq {

// The user's account at the forum: logs in, and shows the user's identity and badges on the servers that they
// visit. Runtime thread only; lives as long as the program.
class Forum {
  public:
    Forum(AccountFile& account, TabRegistry& tabs, Http http, const Services& services);

    Task<Json> log_in(std::string name, std::string password);
    // Returns the user's forum identity, which is sent to servers. An old identity is renewed first. The
    // result is empty if the user has no identity that servers would accept.
    boost::asio::awaitable<ForumIdentity> identity();
    // For our pages: the forum's address, and whether the program can check the forum's signatures.
    Json service() const;
    // Whether `proof` is the forum's signature of `data`.
    bool has_signed(const std::string& data, const std::string& proof) const;

    // The user's account and badges for our pages; null if nobody is logged in.
    boost::asio::awaitable<Json> user();
    boost::asio::awaitable<Json> badges();

    // `sync_badges`, `redeem_badge` and `choose_badges` send a request to the badge service. They store the
    // badges in its answer, show them on all servers, and return them in the form of `badges_view`.
    Task<Json> sync_badges();
    Task<Json> redeem_badge(std::string code);
    Task<Json> choose_badges(std::vector<std::int64_t> ids);

    // Shows the user's badges on the tab's server. Call it after the login to the server.
    void show_badges(std::shared_ptr<Tab> tab);

  private:
    boost::asio::awaitable<std::optional<ForumAccount>> read();
    Task<Json> ask_for_badges(Json question);
    std::string device_id() const;
    Task<Renewal> ask_for_renewal();
    Task<ForumIdentity> renew(ForumAccount old, bool is_usable);
    void show_new_account();
    void set_badges(std::optional<Badges> badges);
    void show_badges_on(const std::shared_ptr<Tab>& tab) const;

    AccountFile& account;
    TabRegistry& tabs;
    Runtime& runtime;
    const Http http;
    const std::string address, keys;  // the forum's address, and the public keys for its signatures
    std::optional<Badges> known;      // the badges of the user who is logged in
    Saver<Json> stored;
    // one badge request at a time, because each needs the badges from the previous answer
    Semaphore asking{1};
    SingleFlight<ForumIdentity> renewing;
};

}  // namespace kq
