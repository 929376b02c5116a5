#pragma once

#include "features/voice/voice.h"
#include "platform/fake_audio.h"
#include "platform/fake_keyboard.h"
#include "support/test_program.h"
#include "voice/engine_room.h"

namespace kq {

// The test program with a running voice engine. Tests control its audio devices and keyboard.
struct VoiceProgram : TestProgram {
    VoiceProgram() { audio.plug({{"mic"}, {"speaker"}, "mic", "speaker"}); }

    Json ask(const std::string& channel, Json payload = nullptr, std::string window = "main") {
        Json answer = "no answer";
        runtime.spawn([&]() -> Task<> {
            auto result = co_await router.dispatch("voice:" + channel, std::move(payload), window);
            answer = result ? *result : Json("error: " + result.error().text);
            co_return Result<>();
        });
        runtime.run_for(milliseconds(100));
        return answer;
    }

    // Waits up to five seconds for the next event with this name, and returns its arguments.
    Json next_event(const std::string& name) {
        Json found = "no event";
        wait_until([&] {
            runtime.run_for(milliseconds(0));
            auto event = std::ranges::find(emitted, name, &IpcEvent::channel);
            if (event == emitted.end()) return false;
            found = event->args.at(0);
            emitted.erase(emitted.begin(), event + 1);
            return true;
        });
        return found;
    }

    void press(KeyCode key) {
        keyboard.press(key);
        runtime.run_for(milliseconds(0));
    }
    void release(KeyCode key) {
        keyboard.release(key);
        runtime.run_for(milliseconds(0));
    }

    // Adds another user to the tab's server.
    static void add_client(Tab& tab, std::int64_t id, const std::string& unique_id) {
        tab.session.clients.merge({{"clid", std::to_string(id)}, {"client_unique_identifier", unique_id}});
    }

    Voice voice{router, registry, audio, keyboard};
};

}  // namespace kq
