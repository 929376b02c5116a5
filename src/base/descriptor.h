#pragma once

#include <unistd.h>

#include <utility>

namespace kq {

// Owns an open file, pipe or socket, and closes it in its destructor.
struct Descriptor {
    int number = -1;
    explicit Descriptor(int number_ = -1) : number(number_) {}
    Descriptor(Descriptor&& other) noexcept : number(std::exchange(other.number, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        std::swap(number, other.number);
        return *this;
    }
    ~Descriptor() { close(); }
    void close() {
        if (number >= 0) ::close(std::exchange(number, -1));
    }
};

}  // namespace kq
