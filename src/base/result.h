#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <utility>

namespace kq {

// What went wrong, in words that may be shown to the user. Nobody decides by the words: who acts on a reason
// asks for the server's number, or for the kind.
struct Error {
    std::string text;
    std::int64_t server_code = 0;  // the "id" of the server's refusal; 0 when it is not the server's
    // A constant beside whoever makes the error, like failure::silence. Pages get it, too. Empty = only
    // words.
    std::string_view kind = {};
    std::string detail = {};  // what the server adds: its "extra_msg"
    bool operator==(const Error&) const = default;
};

// Failures are values: a Result holds either what was asked for or the error.
template <class T = void>
using Result = std::expected<T, Error>;

inline std::unexpected<Error> fail(std::string text, std::string_view kind = {}) {
    return std::unexpected(Error{.text = std::move(text), .kind = kind});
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
