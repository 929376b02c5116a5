#include "features/voice/unseen_whisperers.h"

#include "base/clean_text.h"
#include "session/records.h"
#include "session/registry.h"

namespace kq {
namespace {

constexpr std::size_t most_whisperers = 64;  // at a time; if there are more, the server has invented them
constexpr std::size_t most_waiting = 100;    // waiting packets of one person: two seconds of sound
// How long a person is remembered after their last packet. Later the client number may belong to another
// person.
constexpr auto remembered = seconds(10);

}  // namespace

std::optional<VoicePacket> UnseenWhisperers::pass_or_hold(Tab& tab, VoicePacket packet,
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
    if (people.size() > most_whisperers) {
        people.erase(packet.client_id);
        return {};
    }
    auto whisperer = found = std::make_shared<Whisperer>();
    whisperer->heard = now;
    auto clid = packet.client_id;
    whisperer->waiting.push_back(std::move(packet));
    tab.registry.runtime.spawn(
        [tab = tab.shared_from_this(), whisperer, clid, play = std::move(play)]() -> Task<> {
            auto rows =
                co_await send_request(tab, "clientinfo", {{"clid", std::to_string(clid)}}, {}, seconds(2));
            // If the server does not say who speaks, the voice is played: the user cannot have muted an
            // unknown person.
            PropertyMap properties = rows && !rows->empty() ? std::move(rows->front()) : PropertyMap();
            for (auto& [key, value] : properties) value = limited_text(clean_property(key, value));
            whisperer->properties = std::move(properties);
            for (auto& each : std::exchange(whisperer->waiting, {})) play(std::move(each));
            co_return Result<>();
        });
    return {};
}

const PropertyMap* UnseenWhisperers::find(std::int64_t clid) const {
    auto found = people.find(clid);
    return found != people.end() && found->second->properties ? &*found->second->properties : nullptr;
}

}  // namespace kq
