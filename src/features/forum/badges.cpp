/*
 * Turns badge lists from the signed account data, the stored file and the badge service into one
 * form, and decides which badges are shown. Lists pass through `read_badge`, which drops items
 * without a valid id and fills in missing names and pictures. `Badges` keeps the staff's badges in
 * `permanent` and the user's choice in `chosen`; `shown` joins the two. `update_badges` merges an
 * answer of the service, and `choose_badges` then puts the user's own choice over it. Badges are
 * compared by their id alone.
 */
#include "features/forum/badges.h"

#include <QRegularExpression>

#include "base/clean_text.h"
#include "base/lenient_number.h"
#include "base/numbers.h"
#include "base/text.h"

namespace kq {
namespace {

// Nobody looks at more badges than this, and more would keep a page busy.
constexpr std::size_t most_badges = 500, longest_name = 100, longest_description = 1000;

enum class Keep { usual, details };

std::int64_t id_of(const Json& badge) {
    return integer_at(badge, "id").value_or(0);
}

// Reads a member that may be a text or a number, because the services mix up both. Returns it as a text, or
// nullopt if it is neither.
std::optional<std::string> text_or_number(const Json& object, std::string_view key) {
    auto value = member(object, key);
    if (value && value->is_number()) return json_text(*value);
    return optional_text_at(object, key);
}

// Takes numbers in lenient notation and limits them to the range of the integer. A missing number
// gives 0, and a negative one stays negative, so the callers test the sign.
std::int64_t positive_at(const Json& object, std::string_view key) {
    return saturate<std::int64_t>(lenient_number_at(object, key).value_or(0));
}

Json read_badge(const Json& item, Keep keep, const std::string& forum) {
    auto id = positive_at(item, "id");
    if (id < 1) return nullptr;
    auto number = std::to_string(id);
    // The first member that is a text or a number decides. If nothing is left of it after
    // cleaning, `otherwise` is used, and the later names are not tried.
    auto first = [&](std::initializer_list<std::string_view> names, const std::string& otherwise) {
        for (auto name : names)
            if (auto text = text_or_number(item, name)) {
                auto clean = clean_line(trim(*text));
                return clean.empty() ? otherwise : clean;
            }
        return otherwise;
    };
    // For the id 7 without further data, the name is "Badge 7" and the picture is "badge-7.png" in
    // the forum's folder.
    Json badge{
        {"id", id},
        {"name", first_characters(first({"name", "slug"}, "Badge " + number), longest_name)},
        {"imageUrl", first({"image_url", "imageUrl"}, forum + "/uploads/badges/badge-" + number + ".png")}};
    if (auto slug = text_or_number(item, "slug")) badge["slug"] = *slug;
    if (auto slot = positive_at(item, "slot"); slot > 0) badge["slot"] = slot;
    if (keep == Keep::usual) return badge;
    if (auto text = text_or_number(item, "description"))
        badge["description"] = first_characters(clean_line(*text), longest_description);
    // The service's answer and our own stored file may spell this differently. If both are there,
    // "redeemed_at" wins, because it comes last.
    for (auto name : {"redeemedAt", "redeemed_at"})
        if (auto time = text_or_number(item, name)) badge["redeemedAt"] = *time;
    return badge;
}

BadgeList read_badges(const Json* list, Keep keep, const std::string& forum) {
    BadgeList badges;
    if (list && list->is_array())
        for (const Json& item : *list) {
            // Only valid badges count towards the limit, since dropped items are never added.
            if (badges.size() == most_badges) break;
            if (auto badge = read_badge(item, keep, forum); !badge.is_null()) badges.push_back(badge);
        }
    return badges;
}

BadgeList read_in_order(const Json* list, Keep keep, const std::string& forum) {
    auto badges = read_badges(list, keep, forum);
    // Badges without a slot go to the end, and the id settles ties. The ids 5, 3 and 9 with the
    // slots 2, none and 1 become 9, 5, 3.
    std::ranges::sort(badges, {}, [](const Json& badge) {
        return std::pair(integer_at(badge, "slot").value_or(INT64_MAX), id_of(badge));
    });
    return badges;
}

// Looks for whole words in the slug and the name, so "steam" does not match. The second half of
// the pattern is needed for "fnm_team": an underscore counts as part of a word, so there is no
// word boundary before "team".
bool is_staff_badge(const Json& badge) {
    static const QRegularExpression staff(
        R"(\b(staff|stuff|team)\b|(fnm|talvori|tal)[ _-]?team)",
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::UseUnicodePropertiesOption);
    auto words = text_at(badge, "slug") + " " + text_at(badge, "name");
    return staff.match(QString::fromStdString(words)).hasMatch();
}

bool has(const BadgeList& badges, std::int64_t id) {
    return std::ranges::count(badges, id, id_of) > 0;
}

std::string label(const Json& badge) {
    auto name = text_at(badge, "name");
    if (name.empty()) name = text_at(badge, "slug");
    // These characters separate the parts of `badges_text`, so a label must not contain them.
    // Spaces become underscores below: "Early  Supporter:" gives "Early_Supporter".
    std::erase_if(name, [](char c) { return c == ',' || c == ':' || c == '='; });
    name = QString::fromStdString(name).simplified().replace(' ', '_').toStdString();
    return name.empty() ? "b" : first_characters(name, 32);
}

std::string picture_kind(const Json& badge) {
    auto address = text_at(badge, "imageUrl");
    // Cuts off the query and the fragment, so "a.JPEG?v=2" gives "jpg". Without any dot, `rfind`
    // returns npos, and adding 1 makes it 0: the whole address is compared, matches no kind and
    // gives "png".
    address.resize(std::min(address.find_first_of("?#"), address.size()));
    auto kind = ascii_lower(address.substr(address.rfind('.') + 1));
    if (kind == "jpeg") return "jpg";
    constexpr std::array kinds = {"gif", "svg", "jpg", "webp"};
    return std::ranges::count(kinds, kind) ? kind : "png";
}

}  // namespace

// Permanent badges come first, and a badge that is in both lists appears once.
BadgeList Badges::shown() const {
    BadgeList all;
    for (auto* list : {&permanent, &chosen})
        for (auto& badge : *list)
            if (!has(all, id_of(badge))) all.push_back(badge);
    return all;
}

Badges signed_badges(const ForumAccount& account, const std::string& forum) {
    Badges badges{.user_id = account.id(),
                  .owned = read_in_order(member(account.facts, "badges"), Keep::usual, forum)};
    // `owned` is already sorted, so both lists keep its order.
    for (auto& badge : badges.owned)
        (is_staff_badge(badge) ? badges.permanent : badges.chosen).push_back(badge);
    return badges;
}

std::optional<Badges> read_stored_badges(const Json& file, const std::string& forum) {
    auto user = integer_at(file, "userId");
    if (!user) return {};
    // Reads the lists in their stored order and does not sort them by slot, so the order that the
    // user chose is kept.
    auto list = [&](const char* name) { return read_badges(member(file, name), Keep::details, forum); };
    return Badges{.user_id = *user,
                  .owned = list("owned"),
                  .chosen = list("equipped"),
                  .permanent = list("permanentBadges"),
                  .most_chosen = std::max<std::int64_t>(integer_at(file, "equipMax").value_or(3), 1)};
}

Json stored_badges(const Badges& badges) {
    return {{"userId", badges.user_id},
            {"owned", badges.owned},
            {"equipped", badges.chosen},
            {"permanentBadges", badges.permanent},
            {"equipMax", badges.most_chosen}};
}

Json badges_view(const Badges& badges, const Json& redeemed) {
    auto shown = badges.shown();
    Json view{{"badges", shown},
              {"owned", badges.owned.empty() ? shown : badges.owned},
              {"permanentBadges", badges.permanent},
              {"equipMax", badges.most_chosen}};
    if (!redeemed.is_null()) view["redeemed"] = redeemed;
    return view;
}

// Builds two versions at once, the second without labels: "fnm=3:Team:png" and "fnm=3::png". The
// short one is used if the full one has more than 400 characters. It consists of ASCII only, so
// cutting it by bytes splits no character. No badges give "".
std::string badges_text(const BadgeList& badges) {
    constexpr std::size_t longest = 400;
    std::string full, brief;
    for (auto& badge : badges) {
        auto id = (full.empty() ? "fnm=" : ",") + std::to_string(id_of(badge)) + ":";
        full += id + label(badge) + ":" + picture_kind(badge);
        brief += id + ":" + picture_kind(badge);
    }
    if (first_characters(full, longest) == full) return full;
    return brief.substr(0, longest);
}

Json update_badges(Badges& badges, const Json& answer, bool is_staff, const std::string& forum) {
    auto list = [&](const char* name) { return read_in_order(member(answer, name), Keep::details, forum); };
    auto shown = list("badges"), owned = list("owned");
    // A missing limit or one of 0 keeps the old limit. Any other is raised to at least 1.
    auto most = number_at(answer, member(answer, "equip_max") ? "equip_max" : "equipMax").value_or(0);
    if (most > 0) badges.most_chosen = std::max<std::int64_t>(saturate<std::int64_t>(most), 1);
    // An answer without "owned" does not empty the list. The shown badges fill it only if nothing
    // is known yet.
    if (!owned.empty())
        badges.owned = owned;
    else if (badges.owned.empty())
        badges.owned = shown;

    auto staff_badges = [](const BadgeList& all) {
        BadgeList found;
        std::ranges::copy_if(all, std::back_inserter(found), is_staff_badge);
        return found;
    };
    badges.permanent = staff_badges(shown);
    // `owned` must be up to date by now, because the staff's badges are taken from it if the
    // answer shows none.
    if (badges.permanent.empty() && is_staff) badges.permanent = staff_badges(badges.owned);
    badges.chosen.clear();
    for (auto& badge : shown)
        if (!has(badges.permanent, id_of(badge)) && std::int64_t(badges.chosen.size()) < badges.most_chosen)
            badges.chosen.push_back(badge);

    auto redeemed = member(answer, "redeemed");
    if (!redeemed) return nullptr;
    // "redeemed" may be a list or a single badge. A badge without a valid id becomes null, which
    // `badges_view` leaves out.
    auto found =
        redeemed->is_array() ? list("redeemed") : BadgeList{read_badge(*redeemed, Keep::details, forum)};
    return found.empty() ? Json() : found.front();
}

// Keeps the order of `wanted`. With badge 3 permanent and a limit of 2, the choice 3, 7, 8, 9
// becomes 7, 8. Whether the user owns a badge is not checked here; `choose_badges` skips ids that
// it does not find.
std::vector<std::int64_t> possible_choice(const Badges& badges, const std::vector<std::int64_t>& wanted) {
    std::vector<std::int64_t> ids;
    for (auto id : wanted)
        if (!has(badges.permanent, id) && std::int64_t(ids.size()) < badges.most_chosen) ids.push_back(id);
    return ids;
}

void choose_badges(Badges& badges, const std::vector<std::int64_t>& ids) {
    auto known = badges.owned;
    // Copy the shown badges before `chosen` is cleared, because a chosen badge may be missing in
    // `owned`.
    std::ranges::copy(badges.shown(), std::back_inserter(known));
    badges.chosen.clear();
    for (auto id : ids) {
        // The same badge may be in `known` several times. The last one has the newest data from the service,
        // so search from the end.
        auto badge =
            std::find_if(known.rbegin(), known.rend(), [&](auto& each) { return id_of(each) == id; });
        if (badge != known.rend()) badges.chosen.push_back(*badge);
    }
}

}  // namespace kq
