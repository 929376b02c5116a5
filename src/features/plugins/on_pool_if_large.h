#pragma once

#include "runtime/runtime.h"

namespace kq {

// Runs `function` on the thread pool if it has to read or write a long text, so that other plugins do not
// have to wait. `size` is the text's length.
constexpr std::size_t large_message = 32 << 10;

template <class Function>
auto on_pool_if_large(Runtime& runtime, std::size_t size, Function function)
    -> boost::asio::awaitable<typename ResultOf<std::invoke_result_t<Function&>>::type> {
    if (size <= large_message) co_return function();
    co_return co_await runtime.on_pool(std::move(function));
}

}  // namespace kq
