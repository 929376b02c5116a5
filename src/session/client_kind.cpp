/*
 * Sorts clients into kinds from the properties they report, and reads their current game or music
 * from a JSON text. The two type properties and the music bot heuristic are weighed together, with
 * the bot result winning over the other kinds. These functions keep no state, and missing or
 * unusable activity data gives null instead of an error.
 */
#include "session/client_kind.h"

#include "base/numbers.h"
#include "base/text.h"
#include "session/properties.h"

namespace kq {
namespace {

// Whether the text contains "music" as a separate word, without a letter from a to z directly before or after
// it.
bool has_word_music(std::string_view text) {
    constexpr std::string_view word = "music";
    auto is_letter = [&](std::size_t at) { return at < text.size() && text[at] >= 'a' && text[at] <= 'z'; };
    // At position 0, `at - 1` wraps to the largest value, which `is_letter` rejects by its range
    // check. So "music2" matches, but "musical" does not.
    for (std::size_t at = text.find(word); at != text.npos; at = text.find(word, at + 1))
        if (!is_letter(at - 1) && !is_letter(at + word.size())) return true;
    return false;
}

}  // namespace

bool is_music_bot(const PropertyMap& client) {
    auto playlist = prop_text(client, "client_playlist_id");
    if (!playlist.empty() && playlist != "0") return true;
    // `has_word_music` only knows lowercase letters, so the version must be lowered first.
    auto version = lower(prop_text(client, "client_version"));
    return version.contains("fennimoremusic") || version.contains("musicbot") ||
           version.contains("ost music") || has_word_music(version);
}

std::int64_t client_type_exact(const PropertyMap& client) {
    auto type = prop_int(client, "client_type");
    auto exact = parse_integer(prop_text(client, "client_type_exact"));
    if (exact == 4 || type == 4 || is_music_bot(client)) return 4;
    if (!exact) return type;
    if (exact == 1 || type == 1) return 1;
    // An unlisted exact kind falls back to the basic type: exact 5 with type 0 gives 5, but exact
    // 9 with type 0 gives 0.
    return exact == 0 || exact == 3 || exact == 5 ? *exact : type;
}

Json parse_activity_meta(std::string_view meta_data) {
    if (trim(meta_data).empty()) return nullptr;
    auto parsed = parse_json(meta_data);
    auto activity = parsed ? member(*parsed, "tlvAct") : nullptr;
    if (!activity) return nullptr;
    auto text = [&](std::string_view key) { return first_characters(text_at(*activity, key), 80); };
    auto kind = text("k"), name = text("n"), detail = text("d");
    if ((kind != "game" && kind != "music") || name.empty()) return nullptr;
    return {{"kind", kind}, {"name", name}, {"detail", detail.empty() ? Json() : Json(detail)}};
}

}  // namespace kq
