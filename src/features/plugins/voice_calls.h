#pragma once

#include "features/plugins/plugins.h"

namespace kq {

class Voice;

// Calls about what the user hears, and what others hear of him: "voice.setClientVolume" and its like. A
// plugin wishes beside the user, and its wishes go with it.
void serve_voice_calls(Plugins& plugins, Voice& voice);
extern const std::map<std::string, Task<Json> (*)(Voice& voice, PluginCall call)> voice_calls;

// The client that a call is about: "clientId" is his number, or "u-7" as in the tree.
Result<std::uint16_t> client_of_call(const Json& arguments);

}  // namespace kq
