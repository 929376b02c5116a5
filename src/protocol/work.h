#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace Botan {
class HashFunction;
}

namespace kq {

// Proof of work: a number is worth as many levels as SHA-256(subject, number) begins with zero bits. To find
// a number takes about 2^level attempts, to check it takes one.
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
