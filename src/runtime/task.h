#pragma once

#include <boost/asio/awaitable.hpp>

#include "base/result.h"

namespace kq {

// A coroutine that returns a `Result`. Start it with `Runtime::spawn`, or await it in another task. If it
// uses an argument after its first wait, it must take the argument by value, or the awaiting caller must keep
// the argument alive.
template <class T = void>
using Task = boost::asio::awaitable<Result<T>>;

}  // namespace kq
