#pragma once

#include <optional>
#include <string>
#include <vector>

#include "features/forum/account.h"

namespace kq {

// Each is {id, name, imageUrl}, and may have `slug`, `slot`, `description` and `redeemedAt`. They stand in
// the order in which they are shown.
using BadgeList = std::vector<Json>;

// The badges of an account.
struct Badges {
    std::int64_t user_id = 0;
    BadgeList owned;
    BadgeList chosen;     // what he wants to show
    BadgeList permanent;  // shown in any case: who belongs to the staff
    std::int64_t most_chosen = 3;

    BadgeList shown() const;
};

// `forum` is the base address of the forum, which has a picture for each badge.
Badges signed_badges(const ForumAccount& account, const std::string& forum);

// "forum-badges.json"; none when it does not say whose they are.
std::optional<Badges> read_stored_badges(const Json& file, const std::string& forum);
Json stored_badges(const Badges& badges);

// For our pages; `redeemed` is the one that a code has just brought.
Json badges_view(const Badges& badges, const Json& redeemed = nullptr);

// As servers carry it to everybody: "fnm=3:Team:png,12:Early_Supporter:jpg".
std::string badges_text(const BadgeList& badges);

// Takes what the badge service answers to any question. Gives the badge that a code has brought, else null.
Json take_badges(Badges& badges, const Json& answer, bool is_staff, const std::string& forum);

// Those of the wanted ones that he can choose; and that he has chosen them.
std::vector<std::int64_t> possible_choice(const Badges& badges, const std::vector<std::int64_t>& wanted);
void choose_badges(Badges& badges, const std::vector<std::int64_t>& ids);

}  // namespace kq
