#pragma once

#include <concepts>
#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace kq {

// A message for people. `text` is for readers of plain text. From `key`, which is one of locales/, and
// `values`, which fill its placeholders, our pages make the same message in the user's language. Without a
// key there is only the text.
struct Words {
    Words() = default;
    template <std::convertible_to<std::string_view> Text>
    Words(const Text& text) : text(std::string_view(text)) {}

    std::string text, key;
    std::vector<std::pair<std::string, Words>> values;
};
using WordValues = std::vector<std::pair<std::string, Words>>;

// Why something failed, in words that may be shown to the user. Code never compares the words: to react to a
// certain failure, it checks `server_code` or `kind`.
struct Error {
    std::string text;              // in German, or in the server's own words
    std::int64_t server_code = 0;  // the "id" of the server's refusal; 0 = not from the server
    // A constant such as `failure::silence`, declared beside the code that makes the error. Pages get it,
    // too. Empty = there are only words.
    std::string_view kind = {};
    std::string detail = {};              // what the server adds: its "extra_msg"
    std::int64_t missing_permission = 0;  // the server's number of the permission that the user lacks
    std::string key = {};                 // a key of locales/, see `Words`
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

// For errors that users may see, `text` is a key of locales/: "failure.notConnected". For errors that only
// callers and the log see, it is the English text itself: "no address".
Error make_error(std::string text, std::string_view kind = {});
Error make_error(std::string text, WordValues values, std::string_view kind = {});
// The same error with a new text. The old text may be one of its `values`.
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
