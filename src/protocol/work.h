#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace Botan {
class HashFunction;
}

namespace kq {

// Proof of work. A number's level is the count of zero bits at the beginning of SHA-256(subject, number). To
// find a number takes about 2^level attempts, but to check it only one.
class WorkMeter {
  public:
    explicit WorkMeter(std::string_view subject);  // fastest if `subject` has at most 47 bytes
    ~WorkMeter();
    int level(std::uint64_t number);

  private:
    std::string message;
    std::unique_ptr<Botan::HashFunction> sha256;
};

}  // namespace kq
