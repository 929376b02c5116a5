#pragma once

#include "runtime/runtime.h"

namespace kq {

// Runs `function` in the thread pool if the text that it reads or writes is large, so that the other plugins
// need not wait for it. `size` is the length of that text.
constexpr std::size_t large_message = 32 << 10;

template <class Function>
auto aside(Runtime& runtime, std::size_t size, Function function)
    -> boost::asio::awaitable<typename ResultOf<std::invoke_result_t<Function&>>::type> {
    if (size <= large_message) co_return function();
    co_return co_await runtime.on_pool(std::move(function));
}

}  // namespace kq
