#include "features/content/deflate64.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace kq {
namespace {

class Bits {
  public:
    explicit Bits(std::streambuf& source) : bytes(source) {}

    // Reads a number of `count` bits, beginning with the lowest one. After the end of the data, missing bits
    // count as zero and `ended` is true.
    unsigned take(int count) {
        for (; held < count; held += 8) {
            int byte = bytes.sbumpc();
            if (byte == std::streambuf::traits_type::eof()) ended = true;
            kept |= ended ? 0 : unsigned(byte) << held;
        }
        unsigned value = kept & ((1U << count) - 1);
        kept >>= count;
        held -= count;
        return value;
    }
    void skip_to_byte() { kept = held = 0; }

    bool ended = false;

  private:
    std::streambuf& bytes;
    unsigned kept = 0;
    int held = 0;
};

// A Huffman code, built from the number of bits that each symbol has; 0 = the symbol is not in use.
class Code {
  public:
    explicit Code(std::span<const std::uint8_t> lengths) {
        for (int length = 1; length <= longest; ++length)
            for (std::size_t symbol = 0; symbol < lengths.size(); ++symbol)
                if (lengths[symbol] == length) {
                    symbols.push_back(std::uint16_t(symbol));
                    ++counts[std::size_t(length)];
                }
    }

    // Reads the next symbol. Returns -1 when no symbol has these bits.
    int read(Bits& bits) const {
        int word = 0, first = 0, index = 0;
        for (int length = 1; length <= longest; ++length) {
            word |= int(bits.take(1));
            int count = counts[std::size_t(length)];
            if (word - first < count) return word < first ? -1 : symbols[std::size_t(index + word - first)];
            index += count;
            first = (first + count) << 1;
            word <<= 1;
        }
        return -1;
    }

  private:
    static constexpr int longest = 15;
    std::array<int, longest + 1> counts{};
    std::vector<std::uint16_t> symbols;  // sorted by the length of their codes
};

class Inflater {
  public:
    Inflater(std::streambuf& packed, const std::function<bool(std::string_view)>& take)
        : bits(packed), write(take) {}

    bool run() {
        for (bool last = false; !last;) {
            last = bits.take(1);
            auto kind = bits.take(2);
            if (!(kind == 0 ? copy() : kind == 1 ? fixed() : kind == 2 ? described() : false)) return false;
        }
        return write({window.data(), filled});
    }

  private:
    bool add(char byte) {
        window[filled++] = byte;
        if (filled < window.size()) return true;
        filled = 0;
        wrapped = true;
        return write({window.data(), window.size()});
    }

    bool copy() {
        bits.skip_to_byte();
        auto length = bits.take(16);
        if ((length ^ bits.take(16)) != 0xffff) return false;
        for (; length > 0 && !bits.ended; --length)
            if (!add(char(bits.take(8)))) return false;
        return !bits.ended;
    }

    bool fixed() {
        std::array<std::uint8_t, 288> lengths;
        std::fill_n(lengths.begin(), 144, 8);
        std::fill(lengths.begin() + 144, lengths.begin() + 256, 9);
        std::fill(lengths.begin() + 256, lengths.begin() + 280, 7);
        std::fill(lengths.begin() + 280, lengths.end(), 8);
        std::array<std::uint8_t, 32> distances;
        distances.fill(5);
        return unpack(Code(lengths), Code(distances));
    }

    bool described() {
        // The block first describes its Huffman codes. This description is compressed with another Huffman
        // code.
        constexpr std::array<std::uint8_t, 19> order = {16, 17, 18, 0, 8,  7, 9,  6, 10, 5,
                                                        11, 4,  12, 3, 13, 2, 14, 1, 15};
        auto symbols = bits.take(5) + 257, distances = bits.take(5) + 1, lines = bits.take(4) + 4;
        std::array<std::uint8_t, 19> own{};
        for (unsigned i = 0; i < lines; ++i) own[order[i]] = std::uint8_t(bits.take(3));
        Code code(own);
        std::vector<std::uint8_t> lengths;
        while (lengths.size() < symbols + distances) {
            int symbol = code.read(bits);
            if (symbol < 0 || (symbol == 16 && lengths.empty())) return false;
            if (symbol < 16)
                lengths.push_back(std::uint8_t(symbol));
            else if (symbol == 16)
                lengths.insert(lengths.end(), bits.take(2) + 3, std::uint8_t(lengths.back()));
            else
                lengths.insert(lengths.end(), symbol == 17 ? bits.take(3) + 3 : bits.take(7) + 11, 0);
        }
        if (lengths.size() > symbols + distances) return false;
        return unpack(Code(std::span(lengths).first(symbols)), Code(std::span(lengths).subspan(symbols)));
    }

    bool unpack(const Code& code, const Code& distances) {
        while (!bits.ended) {
            int symbol = code.read(bits);
            if (symbol == 256) return !bits.ended;
            if (symbol < 0 || symbol > 285) return false;
            if (symbol < 256) {
                if (!add(char(symbol))) return false;
                continue;
            }
            auto length = symbol == 285 ? 3 + bits.take(16) : 3 + scaled(unsigned(symbol) - 257, 4);
            int step = distances.read(bits);
            if (step < 0) return false;
            auto distance = 1 + scaled(unsigned(step), 2);
            if (distance > filled && !wrapped) return false;
            for (; length > 0; --length)
                if (!add(window[(filled - distance) % window.size()])) return false;
        }
        return false;
    }

    // Returns the length or the distance that a number in the data stands for. A number below `2 * steps` is
    // the value itself. A larger number stands for a range of values, and the next bits in the data select
    // one of them. After every `steps` numbers, the ranges become twice as large.
    unsigned scaled(unsigned number, unsigned steps) {
        if (number < 2 * steps) return number;
        auto rest = number / steps - 1;
        return ((steps + number % steps) << rest) + bits.take(int(rest));
    }

    Bits bits;
    const std::function<bool(std::string_view)>& write;
    std::vector<char> window = std::vector<char>(1 << 16);
    std::size_t filled = 0;
    bool wrapped = false;
};

}  // namespace

bool inflate64(std::streambuf& packed, const std::function<bool(std::string_view)>& write) {
    return Inflater(packed, write).run();
}

}  // namespace kq
