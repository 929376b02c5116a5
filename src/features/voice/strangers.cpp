#include "features/voice/strangers.h"

#include "base/clean_text.h"
#include "session/records.h"
#include "session/registry.h"

namespace kq {
namespace {

constexpr std::size_t most_strangers = 64;  // at a time; more only come when a server makes them up
constexpr std::size_t most_waiting = 100;   // packets, two seconds
constexpr auto remembered = seconds(10);    // after his last word: then his number may be somebody else's

}  // namespace

std::optional<VoicePacket> Strangers::let_through(Tab& tab, VoicePacket packet,
                                                  std::function<void(VoicePacket)> play) {
    Time now = tab.registry.runtime.now();
    std::erase_if(people, [&](const auto& each) {
        return each.second->properties && each.second->heard + remembered < now;
    });
    auto& found = people[packet.client_id];
    if (found) {
        found->heard = now;
        if (found->properties) return packet;
        if (found->waiting.size() < most_waiting) found->waiting.push_back(std::move(packet));
        return {};
    }
    if (people.size() > most_strangers) {
        people.erase(packet.client_id);
        return {};
    }
    auto stranger = found = std::make_shared<Stranger>();
    stranger->heard = now;
    auto clid = packet.client_id;
    stranger->waiting.push_back(std::move(packet));
    tab.registry.runtime.spawn(
        [tab = tab.shared_from_this(), stranger, clid, play = std::move(play)]() -> Task<> {
            auto rows =
                co_await send_request(tab, "clientinfo", {{"clid", std::to_string(clid)}}, {}, seconds(2));
            // Who is not told of can't have been silenced by the user either: he is heard.
            PropertyMap properties = rows && !rows->empty() ? std::move(rows->front()) : PropertyMap();
            for (auto& [key, value] : properties) value = limited_text(clean_property(key, value));
            stranger->properties = std::move(properties);
            for (auto& each : std::exchange(stranger->waiting, {})) play(std::move(each));
            co_return Result<>();
        });
    return {};
}

const PropertyMap* Strangers::find(std::int64_t clid) const {
    auto found = people.find(clid);
    return found != people.end() && found->second->properties ? &*found->second->properties : nullptr;
}

}  // namespace kq
