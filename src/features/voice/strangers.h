#pragma once

#include <functional>
#include <map>
#include <vector>

#include "session/session.h"

namespace kq {

// People who whisper from channels out of view: the server tells of them only when it is asked. Until then
// their voice waits, so that nobody is heard who was silenced. Kept for each tab.
class Strangers {
  public:
    // The packet, once it is known whose it is; none while that is asked, and `play` gets it later.
    std::optional<VoicePacket> let_through(Tab& tab, VoicePacket packet,
                                           std::function<void(VoicePacket)> play);

    const PropertyMap* find(std::int64_t clid) const;  // null when he is not known
    void clear() { people.clear(); }                   // numbers mean others from now on

  private:
    struct Stranger {
        std::optional<PropertyMap> properties;  // none = asked for
        std::vector<VoicePacket> waiting;
        Time heard;
    };
    std::map<std::int64_t, std::shared_ptr<Stranger>> people;
};

}  // namespace kq
