#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <utility>

namespace kq {

// What went wrong, in words that may be shown to the user.
struct Error {
    std::string text;
    std::int64_t server_code = 0;  // the "id" of the server's refusal; 0 when it is not the server's
    bool operator==(const Error&) const = default;
};

// Failures are values: a Result holds either what was asked for or the error.
template <class T = void>
using Result = std::expected<T, Error>;

inline std::unexpected<Error> fail(std::string text) { return std::unexpected(Error{std::move(text)}); }

}  // namespace kq

// TRY(result) is the value of the result; when it holds an error, the function returns that error.
// CO_TRY does the same in a coroutine: auto rows = CO_TRY(co_await send_request(tab, "clientlist"));
#define KQ_TRY_WITH(leave, ...)                                               \
    ({                                                                        \
        auto&& kq_result = (__VA_ARGS__);                                     \
        if (!kq_result) leave std::unexpected(std::move(kq_result).error()); \
        *std::move(kq_result);                                                \
    })
#define TRY(...) KQ_TRY_WITH(return, __VA_ARGS__)
#define CO_TRY(...) KQ_TRY_WITH(co_return, __VA_ARGS__)
