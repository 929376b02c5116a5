#pragma once

#include <boost/asio/awaitable.hpp>

#include "base/result.h"

namespace kq {

// A coroutine that returns a `Result`. Start it with `Runtime::spawn`, or await it in another task. If the
// coroutine uses an argument after its first wait, take that argument by value. A reference is only safe if
// the caller awaits the task and keeps the argument alive.
template <class T = void>
using Task = boost::asio::awaitable<Result<T>>;

}  // namespace kq
