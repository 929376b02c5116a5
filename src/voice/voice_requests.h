#pragma once

#include <functional>
#include <string>

#include "ipc/router.h"
#include "runtime/runtime.h"
#include "voice/voice_engine.h"

namespace kq {

// What the requests about voice need from the tabs.
struct VoiceSurroundings {
    std::function<void(bool)> set_muted = [](bool) {};
    std::function<void(bool)> set_deafened = [](bool) {};
    std::function<std::string()> active_connection = [] { return ""; };  // empty = none
    // The tab that a request is meant for; empty = none.
    std::function<std::string(const IpcRequest&)> current_connection = [](auto&) { return ""; };
};

// The channels "voice:..." for devices, settings, sounds, recording and positions. Those for keys and
// whispers are added elsewhere.
void add_voice_requests(Router& router, Runtime& runtime, VoiceEngine& engine,
                        const std::filesystem::path& data_dir, VoiceSurroundings surroundings);

}  // namespace kq
