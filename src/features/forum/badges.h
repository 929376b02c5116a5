#pragma once

#include <optional>
#include <string>
#include <vector>

#include "features/forum/account.h"

namespace kq {

// Badges in the order in which they are shown. Each is {id, name, imageUrl}, and may have `slug`, `slot`,
// `description` and `redeemedAt`.
using BadgeList = std::vector<Json>;

// The badges of an account.
struct Badges {
    std::int64_t user_id = 0;
    BadgeList owned;
    BadgeList chosen;     // those that the user wants to show
    BadgeList permanent;  // always shown, because they mark the staff
    std::int64_t most_chosen = 3;

    BadgeList shown() const;
};

// `forum` is the base address of the forum, which has a picture for each badge.
Badges signed_badges(const ForumAccount& account, const std::string& forum);

// Reads "forum-badges.json". Returns nothing if the file does not say whose badges they are.
std::optional<Badges> read_stored_badges(const Json& file, const std::string& forum);
Json stored_badges(const Badges& badges);

// The badges as our pages receive them. `redeemed` is the badge that the user has just got for a code.
Json badges_view(const Badges& badges, const Json& redeemed = nullptr);

// The badges as a text for the server, which shows them to everybody:
// "fnm=3:Team:png,12:Early_Supporter:jpg".
std::string badges_text(const BadgeList& badges);

// Updates the badges from any answer of the badge service. Returns the badge that the user has got for a
// code, or null.
Json update_badges(Badges& badges, const Json& answer, bool is_staff, const std::string& forum);

// `wanted` has the ids of the badges that the user wants to show. `possible_choice` returns those of them
// that the user may choose. `choose_badges` stores the user's choice.
std::vector<std::int64_t> possible_choice(const Badges& badges, const std::vector<std::int64_t>& wanted);
void choose_badges(Badges& badges, const std::vector<std::int64_t>& ids);

}  // namespace kq
