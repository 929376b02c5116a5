#pragma once

#include <map>
#include <random>
#include <string>

#include "protocol/link.h"

namespace kq {

// A wire that loses, doubles, delays and reorders datagrams, the same way for the same seed.
struct RoughNetwork {
    explicit RoughNetwork(std::uint32_t seed) : random(seed) {}

    double loss = 0, doubling = 0;  // share of the datagrams
    std::chrono::microseconds delay{10'000}, jitter{0};

    struct Delivery {
        int to;
        std::string datagram;
    };
    std::multimap<LinkTime, Delivery> under_way;

    void send(int to, const std::string& datagram, LinkTime now) {
        for (int copies = chance(doubling) ? 2 : 1; copies > 0; --copies)
            if (!chance(loss)) {
                auto extra = std::chrono::microseconds(std::int64_t(double(jitter.count()) * chance_value()));
                under_way.emplace(now + delay + extra, Delivery{to, datagram});
            }
    }

    double chance_value() { return std::uniform_real_distribution<>()(random); }
    bool chance(double share) { return chance_value() < share; }

    std::mt19937 random;
};

}  // namespace kq
