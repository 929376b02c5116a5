#include "features/voice/strangers.h"

#include "base/clean_text.h"
#include "session/records.h"
#include "session/registry.h"

namespace kq {
namespace {

constexpr std::size_t most_strangers = 64;  // at a time; if there are more, the server has invented them
constexpr std::size_t most_waiting = 100;   // packets of one person: two seconds
// How long a person is remembered after their last packet. Later the client number may belong to another
// person.
constexpr auto remembered = seconds(10);

}  // namespace

std::optional<VoicePacket> Strangers::pass_or_hold(Tab& tab, VoicePacket packet,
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
            // If the server does not say who speaks, the voice is played: the user cannot have muted an
            // unknown person.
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
