#include "connection/live_wire.h"

#include "base/log.h"
#include "base/text.h"
#include "base/translations.h"
#include "session/event_log.h"
#include "session/notifications.h"
#include "session/refusals.h"

namespace kq {
namespace {

constexpr milliseconds slice(4);  // the longest time to process commands before other tasks can run
// pause before the next command while the pages still have many events to process
constexpr milliseconds pause(5);
constexpr milliseconds farewell(2500);  // how long to wait until the server has received the logout
// if the server's commands that are not parsed yet have more bytes than this, the program disconnects from
// the server
constexpr std::size_t most_waiting_bytes = 16 << 20;
// Limits for a server that sends more than the pages can process. If its commands have been waiting for the
// pages for `longest_flood`, and have more than `least_flood` bytes in total, the program disconnects from
// the server. Otherwise the pages would not react to the user.
constexpr seconds longest_flood(10);
constexpr std::size_t least_flood = 4 << 20;

// If the server refuses one of these commands, the event log gets a line, and sometimes there is a sound. All
// these commands are actions of the user. Other commands are not logged, because pages send many requests by
// themselves, and the server refuses half of those if the user is a guest.
const std::set<std::string_view> logged_commands = {"banadd",
                                                    "banclient",
                                                    "channelcreate",
                                                    "channeldelete",
                                                    "channeledit",
                                                    "channelmove",
                                                    "clientaddservergroup",
                                                    "clientedit",
                                                    "clientkick",
                                                    "clientmove",
                                                    "clientpoke",
                                                    "clientsetserverquerylogin",
                                                    "complainadd",
                                                    "sendtextmessage",
                                                    "servergroupaddclient",
                                                    "servergroupdelclient",
                                                    "serveredit",
                                                    "setclientchannelgroup",
                                                    "tokenuse"};

std::size_t cost(const std::string& text) {
    return sizeof text + text.size();
}

}  // namespace

LiveWire::LiveWire(Connections& connections_, std::shared_ptr<Tab> tab_, Wire wire_)
    : connections(connections_),
      runtime(connections.registry.runtime),
      tab(std::move(tab_)),
      wire(std::move(wire_)),
      work(runtime),
      news(runtime) {
    requests.read_error = [this](const PropertyMap& line) { return read_error(line); };
}

Result<std::shared_ptr<LiveWire>> LiveWire::open(Connections& connections, std::shared_ptr<Tab> tab,
                                                 const std::string& address, const Identity& identity,
                                                 std::string known_server) {
    auto now = connections.registry.runtime.now();
    std::shared_ptr<LiveWire> self(new LiveWire(connections, std::move(tab),
                                                TRY(Wire::connect(identity, now, std::move(known_server)))));
    auto receive = [weak = std::weak_ptr(self)](std::string_view datagram) {
        auto live = weak.lock();
        if (!live) return;
        live->wire.receive(datagram, live->runtime.now());
        live->exchange();
    };
    auto nobody_there = [weak = std::weak_ptr(self)] {
        auto live = weak.lock();
        if (!live || live->ended) return;
        if (live->opened) return live->doubt(false);
        live->end_with(make_error("failure.nobodyThere", failure::nobody_there));
    };
    self->send_datagram = TRY(connections.open_socket(address, std::move(receive), std::move(nobody_there)));
    self->exchange();
    self->runtime.spawn([self] { return self->serve(); });
    return self;
}

// `wire` has no socket. It only creates datagrams, and reads those that it is given. So call this function
// each time after using `wire`: it sends the new datagrams, and handles the voice packets and commands that
// have arrived.
void LiveWire::exchange() {
    auto output = wire.take_output();
    for (const auto& datagram : output.datagrams) send_datagram(datagram);
    for (auto& arrival : output.arrivals) {
        if (auto* voice = std::get_if<VoicePacket>(&arrival)) {
            // Play normal voice packets only if the speaker is in the list of clients. Play every whisper,
            // because people who whisper may be in a channel that the user cannot see.
            if (!ended && (voice->whisper || tab->session.clients.find(voice->client_id)))
                connections.registry.voice.play(tab->session.id, std::move(*voice));
        } else if (auto* text = std::get_if<std::string>(&arrival)) {
            texts.push_back(valid_text(std::move(*text)));
            waiting_bytes += cost(texts.back());
            work.notify();
        } else if (auto* close = std::get_if<WireOutput::Closed>(&arrival)) {
            closed = std::move(close->reason);
            work.notify();
        } else {
            opened = true;
            news.notify();
        }
    }
    if (output.wake_at < wake_at) work.notify();
    wake_at = output.wake_at;
}

Task<> LiveWire::serve() {
    ++connections.open_wires;
    auto give_up = Time::max();
    auto has_commands = [&] { return !texts.empty() || !commands.empty(); };
    while (!closed || has_commands()) {
        // commands are waiting: let other tasks run first, and pause if the pages have fallen behind
        if (has_commands())
            co_await runtime.sleep_for(connections.pages_are_behind() ? pause : milliseconds(0));
        else
            co_await work.wait(std::min(wake_at, give_up));
        auto now = runtime.now();
        if (now >= wake_at) {
            wire.tick(now);
            exchange();
        }
        if (!ended && check_flood()) end_with(make_error("failure.serverFloods", failure::flood));
        if (ended) {  // only the logout is still being sent, so drop the server's commands
            texts.clear();
            commands.clear();
            if (give_up == Time::max()) give_up = now + farewell;
            if (now >= give_up) break;
        } else {
            route_commands();
        }
    }
    if (!ended) finish(*closed);
    --connections.open_wires;
    connections.wire_ended.notify();
    co_return Result<>();
}

bool LiveWire::check_flood() {
    bool waits = !texts.empty() || !commands.empty();
    if (!waits) busy_since.reset();
    if (waits && !busy_since && connections.pages_are_behind()) {
        busy_since = runtime.now();
        busy_bytes = 0;
    }
    return waiting_bytes > most_waiting_bytes ||
           (busy_since && runtime.now() - *busy_since >= longest_flood &&
            busy_bytes + waiting_bytes > least_flood);
}

void LiveWire::route_commands() {
    auto end = runtime.now() + slice;
    while (!ended && runtime.now() < end && !connections.pages_are_behind()) {
        if (commands.empty()) {
            if (texts.empty()) return;
            std::ranges::move(parse_commands(texts.front()), std::back_inserter(commands));
            waiting_bytes -= cost(texts.front());
            busy_bytes += cost(texts.front());
            texts.pop_front();
            continue;
        }
        auto command = std::move(commands.front());
        commands.pop_front();
        route(command);
        // An "error" line completes the answer to a request. Stop here, so that the task that waits for the
        // answer runs before the next commands are handled.
        if (command.name == "error") return;
    }
}

void LiveWire::route(const Command& command) {
    if (command.name == "error") log_refusal(command);
    requests.take(command);
    // The two names differ by one letter ("identity", "indentity"). This is not a typing error: the protocol
    // has these names.
    if (command.name == "handshakeidentityproof" && !forum_proof.empty())
        send(Request{.command = "handshakeindentityproof", .params = {{"proof", forum_proof}}});
    handle_notification(*tab, command);
    if (tab->session.own_clid > 0) wire.set_client_id(std::uint16_t(tab->session.own_clid));
}

void LiveWire::log_refusal(const Command& error) {
    auto refused = server_error(error.params);
    auto command = requests.answered_command(error);
    if (!refused.server_code || !logged_commands.contains(command)) return;
    // A refused channel password is not logged, because the page asks the user for the password, or tells
    // them that it is wrong.
    if (command == "clientmove" && refusal_kind(refused) == refusal::channel_password) return;
    if (!says_permission_is_missing(refused)) {
        log_event(*tab, translated_words("log.commandError", {{"error", refused}}), "error");
        return;
    }
    auto number = refused.missing_permission > 0 ? "#" + std::to_string(refused.missing_permission) : "?";
    auto right = missing_permission_words(refused).value_or(number);
    log_event(*tab, translated_words("log.permissionError", {{"permission", right}}), "error");
    emit_tab_event(*tab, "connection:on-sound-event", {{"key", "error.insufficient_permissions"}});
}

std::optional<Words> LiveWire::missing_permission_words(const Error& refused) const {
    auto id = refused.missing_permission;
    auto name = id > 0 && connections.permission_name ? connections.permission_name(*tab, id) : "";
    return name.empty() ? std::nullopt : std::optional(permission_words(name));
}

// Converts the server's "error" line to an error, and adds the name of the missing permission. The user can
// then ask an administrator for it. "You are not allowed" alone would not help.
Error LiveWire::read_error(const PropertyMap& line) const {
    auto error = server_error(line);
    if (auto right = missing_permission_words(error)) {
        // Permissions whose name begins with "i_" have a number as their value. The user may have such a
        // permission, but with too low a number. So the error must not say that the permission is missing.
        error.key = right->text.starts_with("i_") ? "failure.powerTooLow" : "failure.rightMissing";
        error.values = {{"permission", *right}};
    }
    return error;
}

void LiveWire::send(Request request, OpenRequests::Answered answered) {
    if (ended) return;
    auto name = request.command;
    if (auto sent = wire.send_command(requests.add(std::move(request), std::move(answered)), runtime.now());
        !sent) {
        log_warning("command " + name + " failed: " + sent.error().text);
        requests.withdraw_newest(sent.error());
    }
    exchange();
}

void LiveWire::send(VoicePacket packet) {
    if (ended) return;
    // The user begins to talk, so count the packets from zero. Normally, the last packet of a speech resets
    // the counter. But there is no last packet if the user has muted the microphone while talking.
    if (packet.starts_spurt) frames_in_spurt = 0;
    // Several packets are marked as the beginning of speech, because the first one may be lost.
    packet.sequence = voice_sequence++;
    packet.starts_spurt = frames_in_spurt < 5;
    frames_in_spurt = packet.payload.empty() ? 0 : frames_in_spurt + 1;
    if (auto sent = wire.send_voice(packet, runtime.now()); !sent)
        log_warning("voice send failed: " + sent.error().text);
    exchange();
}

ReplyReceiver<CommandReply> LiveWire::begin_request(std::string command, Parameters params,
                                                    std::vector<std::string> switches) {
    auto [sender, receiver] = make_reply<CommandReply>(runtime);
    send(Request{std::move(command), std::move(params), std::move(switches), std::move(sender)});
    return std::move(receiver);
}

void LiveWire::leave(const std::optional<std::string>& message) {
    if (ended) return;
    if (message)
        wire.send_command(
            build_command_text("clientdisconnect", {{"reasonid", "8"}, {"reasonmsg", *message}}),
            runtime.now());
    end_with({"Getrennt"});
}

void LiveWire::end_with(Error reason) {
    wire.close(runtime.now());
    finish(std::move(reason));
    exchange();
}

void LiveWire::doubt(bool way_has_changed) {
    wire.doubt(runtime.now(), way_has_changed);
    exchange();
}

void LiveWire::finish(Error reason) {
    ended = std::move(reason);
    requests = {};  // tells all waiting tasks that there will be no answer
    news.notify();
    work.notify();
}

boost::asio::awaitable<void> LiveWire::wait_for_news(Time until) {
    if (!ended) co_await news.wait(until);
}

}  // namespace kq
