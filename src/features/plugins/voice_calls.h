#pragma once

#include "features/plugins/plugins.h"

namespace kq {

class Voice;

// Serves calls that change what the user hears, and what others hear from the user, like
// "voice.setClientVolume". These changes end with the plugin, and the user's own settings stay unchanged.
void serve_voice_calls(Plugins& plugins, Voice& voice);
extern const std::map<std::string, Task<Json> (*)(Voice& voice, PluginCall call)> voice_calls;

// The client that a call is about. "clientId" is the client's number, like 7, or its id in the channel tree,
// like "u-7".
Result<std::uint16_t> client_of_call(const Json& arguments);

}  // namespace kq
