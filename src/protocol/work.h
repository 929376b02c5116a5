#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace Botan {
class HashFunction;
}

namespace kq {

// Proof of work: the level of a number is how many zero bits SHA-256(subject, number) begins with. Finding a
// number takes about 2^level attempts, checking it takes one.
class WorkMeter {
  public:
    explicit WorkMeter(std::string_view subject);  // fastest with at most 47 bytes
    ~WorkMeter();
    int level(std::uint64_t number);

  private:
    std::string message;
    std::unique_ptr<Botan::HashFunction> sha256;
};

}  // namespace kq
