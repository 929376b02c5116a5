/*
 * Moves the bytes of one file over a TCP connection of its own and blocks the calling thread
 * meanwhile. Both directions first choose addresses, connect to one and write the route's key;
 * then pieces flow from the source or to the sink, sealed if the route has a seal. Sending ends
 * with a wait for the server to take everything, receiving once the announced size is there.
 * `count` gets the running total and stops the transfer by returning false. Failures of the
 * connection get the kind `failure::transfer`, by which the judging functions decide whether to
 * wait for the server's message.
 */
#include "features/files/transfer_connection.h"

#include <thread>
#include <vector>

#include "base/web_address.h"
#include "connection/server_address.h"
#include "protocol/sealed_pieces.h"
#include "runtime/blocking_tcp.h"
#include "runtime/dns.h"
#include "runtime/tcp.h"

namespace kq {
namespace {

constexpr std::uint16_t first_free_port = 1024;
constexpr std::size_t piece_size = 65'536;
constexpr milliseconds farewell_patience(3000), between_looks(50);
constexpr const char* stopped = "failure.closed";

std::unexpected<Error> broken(const Error& error) {
    Error timeout{
        .text = "file transfer timeout", .kind = failure::transfer, .key = "refusal.transferTimeout"};
    return std::unexpected(error == tcp_timeout ? timeout : transfer_error(error));
}

Result<BlockingTcp> open_transfer_stream(const TransferRoute& route) {
    // One deadline covers the look-up and all attempts to connect. With a patience of 10 s, a
    // look-up of 2 s and a first address that fails after 5 s, the second address has 3 s left.
    auto end = Clock::now() + route.patience;
    auto addresses = transfer_addresses(route);
    if (!addresses) return broken({"could not resolve to any address"});
    Error error;
    for (auto& address : *addresses) {
        // Rounding up keeps a rest of less than a millisecond from counting as zero, so the next
        // check fails only when the time is really over.
        auto left = std::chrono::ceil<milliseconds>(end - Clock::now());
        if (left <= milliseconds(0)) return broken(tcp_timeout);
        auto stream = BlockingTcp::connect(host_with_port(address, std::to_string(route.port)), left);
        if (!stream) {
            error = stream.error();
            continue;
        }
        stream->set_timeout(route.patience);
        // The key goes first and unsealed, even if the file is sealed. If this write fails, no
        // further address is tried.
        if (auto said = stream->write(route.key); !said) return broken(said.error());
        return stream;
    }
    return broken(error);
}

// Waits until the server closes the connection, which it does once it has the whole file. A slow server gets
// time to confirm the last bytes. If all bytes are confirmed and the server still does not close the
// connection, this waits only a short time more.
Result<> say_goodbye(BlockingTcp& stream, const TransferRoute& route,
                     const std::function<bool()>& is_wanted) {
    stream.finish_writing();
    // The short limit makes each read below double as the pause of the loop, so `is_wanted` and
    // the unconfirmed bytes are looked at about every 50 ms.
    stream.set_timeout(std::min(between_looks, route.patience));
    std::vector<char> rest(256);
    bool has_closed = false;
    auto last_news = Clock::now();
    for (std::size_t waiting = SIZE_MAX;;) {
        auto left = stream.unconfirmed();
        if (!left) return broken(left.error());
        // Only a falling number counts as news. `exchange` keeps it for the next round: after
        // 5000, 5000, 3000 the clock restarts at the third look. `SIZE_MAX` lets the first look
        // count, too.
        if (*left < std::exchange(waiting, *left)) last_news = Clock::now();
        // One unconfirmed byte is allowed, because the end of our stream (FIN) may count as a byte.
        bool has_all = *left <= 1;
        if (has_all && has_closed) return {};
        if (Clock::now() - last_news >=
            (has_all ? std::min(farewell_patience, route.patience) : route.patience))
            return has_all ? Result<>() : broken(tcp_timeout);
        if (!is_wanted()) return fail(stopped);
        // Once the server has closed, a read would return at once, so sleep instead of spinning
        // until the last bytes are confirmed.
        if (has_closed) {
            std::this_thread::sleep_for(between_looks);
            continue;
        }
        auto got = stream.read(rest);
        // A timeout only means that the server has neither sent anything nor closed yet. Bytes
        // that do arrive are dropped; a read of 0 bytes is the close.
        if (!got && got.error() != tcp_timeout) return broken(got.error());
        has_closed = got == 0u;
    }
}

}  // namespace

Error transfer_error(const Error& reason) {
    return {.text = "file transfer: " + reason.text,
            .kind = failure::transfer,
            .key = "refusal.transfer",
            .values = {{"reason", reason}}};
}

std::unexpected<Error> incomplete_transfer(std::uint64_t moved, std::uint64_t size, std::string_view kind) {
    auto bytes = std::to_string(moved) + "/" + std::to_string(size) + " bytes";
    return std::unexpected(Error{.text = "file transfer incomplete (" + bytes + ")",
                                 .kind = kind,
                                 .key = "refusal.transferIncomplete",
                                 .values = {{"bytes", bytes}}});
}

Result<std::vector<std::string>> transfer_addresses(const TransferRoute& route) {
    auto own = look_up_host(route.server);
    if (route.announced.empty() || route.announced == route.server) return own;
    auto announced = look_up_host(route.announced);
    if (!announced) return own;
    // If the server's own look-up has failed, the bar is `Reach::internet`, so an announced
    // address that ranks nearer than that is removed.
    auto nearest = own ? reach_of(own->front()) : Reach::internet;
    // A server can name another host for its files. But it must not make the program connect to machines that
    // are nearer to the user than the server itself, like the user's router, or to well-known services (ports
    // below 1024) on other machines. So remove such addresses.
    auto is_own = [&](auto& address) { return own && std::ranges::count(*own, address) > 0; };
    std::erase_if(*announced, [&](auto& address) {
        return reach_of(address) < nearest || (route.port < first_free_port && !is_own(address));
    });
    // If no announced address is left, the server's own result is used, even if that is an error.
    return announced->empty() ? own : announced;
}

Result<> send_file(const TransferRoute& route, std::uint64_t size, const ByteSource& source,
                   const ByteCounter& count) {
    auto stream = TRY(open_transfer_stream(route));
    std::vector<char> piece(piece_size);
    std::optional<SealedPieces> sealed;
    if (!route.seal.empty()) sealed.emplace(route.seal, SealedPieces::End::writes);
    std::uint64_t sent = 0;
    stream.cancel_unless([&] { return count(sent); });
    while (sent < size) {
        // The limit keeps the transfer to the announced size, even if the source could give more.
        auto wanted = std::min<std::uint64_t>(size - sent, piece.size());
        auto got = TRY(source(std::span(piece).first(wanted)));
        if (got == 0) return incomplete_transfer(sent, size);
        std::string_view bytes(piece.data(), got);
        std::string packed;
        // `packed` owns the sealed bytes that `bytes` then points to, so it has to live until the
        // write is done. The flag marks the last piece: for 100,000 bytes read in full pieces, it
        // is false for the first 65,536 and true for the other 34,464.
        if (sealed) bytes = packed = sealed->seal(bytes, sent + got == size);
        if (auto written = stream.write(bytes); !written)
            return count(sent) ? broken(written.error()) : fail(stopped);
        stream.throttle_writing();
        // `sent` counts the file's own bytes, not the sealed ones, so that it can be compared with
        // `size`.
        if (!count(sent += got)) return fail(stopped);
    }
    return say_goodbye(stream, route, [&] { return count(sent); });
}

Result<> receive_file(const TransferRoute& route, std::uint64_t size, const ByteSink& sink,
                      const ByteCounter& count) {
    auto stream = TRY(open_transfer_stream(route));
    std::vector<char> piece(piece_size);
    std::uint64_t received = 0;
    stream.cancel_unless([&] { return count(received); });
    if (!route.seal.empty()) {
        SealedPieces sealed(route.seal, SealedPieces::End::reads);
        // Tells the outer loop that the stream ended early, so that the error from `fill` is
        // passed on as it is and not wrapped by `broken`.
        bool is_cut_short = false;
        auto fill = [&](std::span<char> rest) -> Result<> {
            // One read may return fewer bytes than asked for, so go on until the whole span is
            // filled.
            while (!rest.empty()) {
                auto got = TRY(stream.read(rest));
                is_cut_short = got == 0;
                if (is_cut_short) return incomplete_transfer(received, size, failure::transfer);
                stream.throttle_reading(got);
                rest = rest.subspan(got);
            }
            return {};
        };
        while (!sealed.has_ended()) {
            auto bytes = sealed.read(fill);
            if (is_cut_short) return std::unexpected(bytes.error());
            // A read also fails when `count` has called the transfer off, so ask it again to tell
            // a stop from a broken connection.
            if (!bytes) return count(received) ? broken(bytes.error()) : fail(stopped);
            // Checked before the sink gets the bytes, so it never takes more than `size`.
            // `received` cannot exceed `size`, so the subtraction does not wrap.
            if (bytes->size() > size - received) return broken({"more than was announced"});
            TRY(sink(*bytes));
            if (!count(received += bytes->size())) return fail(stopped);
        }
        // The sealed stream names its own end, which may come before the announced size is
        // reached.
        return received == size ? Result<>() : incomplete_transfer(received, size, failure::transfer);
    }
    while (received < size) {
        auto wanted = std::min<std::uint64_t>(size - received, piece.size());
        auto got = stream.read(std::span(piece).first(wanted));
        if (!got) return count(received) ? broken(got.error()) : fail(stopped);
        if (*got == 0) return incomplete_transfer(received, size, failure::transfer);
        // An error of the sink is returned unchanged. The total grows only afterwards, so it
        // covers just the bytes that the sink has taken.
        TRY(sink({piece.data(), *got}));
        stream.throttle_reading(*got);
        if (!count(received += *got)) return fail(stopped);
    }
    return {};
}

}  // namespace kq
