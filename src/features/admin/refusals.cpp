/*
 * Sorts the server's errors into a few kinds, so that handlers can react to a kind instead of
 * comparing numbers and texts themselves.
 */
#include "features/admin/refusals.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "protocol/command.h"

namespace kq {
namespace {

// The words must be in lower case, because refusal_kind lowers the error's text before it
// searches. The first matching entry wins: a text with both "query_already_exists" and "duplicate"
// gives name_taken.
constexpr std::pair<std::string_view, std::string_view> kinds_of_words[] = {
    {"database empty", refusal::nothing_there},
    {"empty result", refusal::nothing_there},
    {"no results", refusal::nothing_there},
    {"sql empty", refusal::nothing_there},
    {"insufficient client permissions", refusal::not_allowed},
    {"missing permission", refusal::not_allowed},
    {"token unknown", refusal::privilege_key},
    {"invalid privilege key", refusal::privilege_key},
    {"token invalid", refusal::privilege_key},
    {"invalid token", refusal::privilege_key},
    {"query account already exists", refusal::name_taken},
    {"query_already_exists", refusal::name_taken},
    {"duplicate", refusal::exists},
};

}  // namespace

// The result refers to constants and not to the error, so it stays valid after the error is gone.
std::string_view refusal_kind(const Error& error) {
    if (!error.server_code) return {};  // not the server's
    if (error.server_code == empty_result) return refusal::nothing_there;
    if (error.server_code == insufficient_permissions) return refusal::not_allowed;
    auto text = ascii_lower(error.text);
    auto found =
        std::ranges::find_if(kinds_of_words, [&](auto& entry) { return text.contains(entry.first); });
    return found == std::end(kinds_of_words) ? std::string_view() : found->second;
}

}  // namespace kq
