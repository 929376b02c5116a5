#pragma once

#include <boost/asio/awaitable.hpp>

#include "base/result.h"

namespace kq {

// A piece of work that may wait: a coroutine that ends in a `Result`. It is started with `Runtime::spawn` or
// awaited by another task. Arguments that it uses after its first wait are taken by value, or belong to the
// caller that awaits it.
template <class T = void>
using Task = boost::asio::awaitable<Result<T>>;

}  // namespace kq
