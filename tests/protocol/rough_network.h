#pragma once

#include <limits>
#include <map>
#include <random>
#include <string>

#include "protocol/wire.h"

namespace kq {

// A simulated network that loses, duplicates, delays and reorders datagrams. The same seed always gives the
// same result.
struct RoughNetwork {
    explicit RoughNetwork(std::uint32_t seed) : random(seed) {}

    double loss = 0, doubling = 0;  // share of the datagrams that are lost or duplicated
    std::chrono::microseconds delay{10'000}, jitter{0};

    // Simulates a slow connection, on which datagrams wait in a queue. If a datagram would have to wait
    // longer than `patience`, it is lost.
    double bytes_per_second = std::numeric_limits<double>::infinity();
    std::chrono::milliseconds patience{300};
    WireTime free_at[2];  // when the queue of the slow connection is empty again, for each direction

    struct Delivery {
        int to;
        std::string datagram;
    };
    std::multimap<WireTime, Delivery> under_way;

    void send(int to, const std::string& datagram, WireTime now) {
        for (int copies = chance(doubling) ? 2 : 1; copies > 0; --copies)
            if (!chance(loss) && free_at[to] <= now + patience) {
                auto extra = std::chrono::microseconds(std::int64_t(double(jitter.count()) * chance_value()));
                auto passage = std::chrono::duration<double>(double(datagram.size()) / bytes_per_second);
                free_at[to] =
                    std::max(free_at[to], now) + std::chrono::duration_cast<WireTime::duration>(passage);
                under_way.emplace(free_at[to] + delay + extra, Delivery{to, datagram});
            }
    }

    double chance_value() { return std::uniform_real_distribution<>()(random); }
    bool chance(double share) { return chance_value() < share; }

    std::mt19937 random;
};

}  // namespace kq
