#pragma once

#include <functional>
#include <map>
#include <vector>

#include "session/session.h"

namespace kq {

// People who whisper to the user from channels that the user cannot see. The server describes such a person
// only when the program asks for it. Until the answer arrives, the person's voice packets wait, because the
// user may have muted this person. Each tab has its own `UnseenWhisperers`.
class UnseenWhisperers {
  public:
    // Returns the packet if the speaker is known. If not, asks the server, returns nothing, and passes the
    // packet to `play` later.
    std::optional<VoicePacket> pass_or_hold(Tab& tab, VoicePacket packet,
                                            std::function<void(VoicePacket)> play);

    const PropertyMap* find(std::int64_t clid) const;  // null = unknown
    void clear() { people.clear(); }  // after a new login, when client numbers belong to others

  private:
    struct Whisperer {
        std::optional<PropertyMap> properties;  // none = the server has not answered yet
        std::vector<VoicePacket> waiting;
        Time heard;
    };
    std::map<std::int64_t, std::shared_ptr<Whisperer>> people;
};

}  // namespace kq
