#pragma once

#include <concepts>
#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace kq {

// Words for people: a text for whoever reads text, and how our pages say the same in the user's language, by
// a key of locales/ and the values of its placeholders. Without a key there is only the text.
struct Words {
    Words() = default;
    template <std::convertible_to<std::string_view> Text>
    Words(const Text& text) : text(std::string_view(text)) {}

    std::string text, key;
    std::vector<std::pair<std::string, Words>> values;
};
using WordValues = std::vector<std::pair<std::string, Words>>;

// What went wrong, in words that may be shown to the user. Nobody decides by the words: who acts on a reason
// asks for the server's number, or for the kind.
struct Error {
    std::string text;              // in German, or as the server has it
    std::int64_t server_code = 0;  // the "id" of the server's refusal; 0 when it is not the server's
    // A constant beside whoever makes the error, like failure::silence. Pages get it, too. Empty = only
    // words.
    std::string_view kind = {};
    std::string detail = {};              // what the server adds: its "extra_msg"
    std::int64_t missing_permission = 0;  // the server's number of the right that one needs
    std::string key = {};                 // with its values what pages say, see Words
    WordValues values = {};

    operator Words() const;
    bool operator==(const Error& other) const {
        return text == other.text && server_code == other.server_code && kind == other.kind &&
               detail == other.detail;
    }
};

// Failures are values: a Result holds either what was asked for or the error.
template <class T = void>
using Result = std::expected<T, Error>;

// `text` is the key of what users may meet, "failure.notConnected", whose words stand in locales/ alone. What
// only callers and logs see is said here: "no address".
Error make_error(std::string text, std::string_view kind = {});
Error make_error(std::string text, WordValues values, std::string_view kind = {});
// The same failure in other words, in which the old ones may be a value.
Error reworded(Error error, std::string text, WordValues values = {});

inline std::unexpected<Error> fail(std::string text, std::string_view kind = {}) {
    return std::unexpected(make_error(std::move(text), kind));
}
inline std::unexpected<Error> fail(std::string text, WordValues values, std::string_view kind = {}) {
    return std::unexpected(make_error(std::move(text), std::move(values), kind));
}

}  // namespace kq

// TRY(result) is the value of the result; when it holds an error, the function returns that error.
// CO_TRY does the same in a coroutine: auto rows = CO_TRY(co_await send_request(tab, "clientlist"));
#define KQ_TRY_WITH(leave, ...)                                              \
    ({                                                                       \
        auto&& kq_result = (__VA_ARGS__);                                    \
        if (!kq_result) leave std::unexpected(std::move(kq_result).error()); \
        *std::move(kq_result);                                               \
    })
#define TRY(...) KQ_TRY_WITH(return, __VA_ARGS__)
#define CO_TRY(...) KQ_TRY_WITH(co_return, __VA_ARGS__)
