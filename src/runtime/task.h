#pragma once

#include <boost/asio/awaitable.hpp>

#include "base/result.h"

namespace kq {

// A piece of work that may wait: a coroutine that ends in a Result. Started with Runtime::spawn or awaited
// by another task. Arguments that outlive the first wait are taken by value, or owned by the caller who
// awaits.
template <class T = void>
using Task = boost::asio::awaitable<Result<T>>;

}  // namespace kq
