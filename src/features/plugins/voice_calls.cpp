#include "features/plugins/voice_calls.h"

#include <cmath>

#include "base/numbers.h"
#include "base/text.h"
#include "features/plugins/connection_calls.h"
#include "features/plugins/paths.h"
#include "features/voice/voice.h"
#include "runtime/debouncer.h"
#include "session/node_ids.h"
#include "session/voice_routing.h"

namespace kq {
namespace {

struct PluginSounds {
    Semaphore reading{1};
    // The lifetime of the sounds that the plugin plays to other people. The call "voice.stopTransmitSound"
    // ends this scope, which stops the sounds. Later sounds get a new scope.
    Scope wanted;
};

struct PluginWhisper {
    Json target;
    Debouncer changes;
};
constexpr milliseconds between_whispers{100};

Task<Json> change_audio(Voice& voice, PluginCall call, AudioFactors change) {
    auto id = CO_TRY(client_of_call(call.arguments));
    auto tab = CO_TRY(tab_of_call(voice.tabs, call.arguments));
    voice.set_factors(call.plugin->scope, *tab, id, change);
    co_return Json();
}

Task<Json> set_volume(Voice& voice, PluginCall call) {
    CO_TRY(client_of_call(call.arguments));
    auto volume = number_at(call.arguments, "volume");
    if (!volume || !std::isfinite(*volume)) co_return fail("Ungültige Lautstärke");
    co_return co_await change_audio(voice, std::move(call), {.volume = std::max(*volume, 0.0)});
}

Task<Json> set_muted(Voice& voice, PluginCall call) {
    AudioFactors change{.muted = flag_at(call.arguments, "muted")};
    co_return co_await change_audio(voice, std::move(call), change);
}

// Sets who hears the user's next whisper. All windows show these people, so changes are debounced: if several
// come quickly, only the newest one counts.
Task<Json> choose_whisper(Voice& voice, PluginCall call, Json target) {
    auto& own = call.plugin->of<PluginWhisper>();
    own.target = std::move(target);
    auto choose = [&voice, &own, plugin = call.plugin] {
        voice.whispers.choose_target(plugin->scope, std::exchange(own.target, {}));
    };
    own.changes.act(voice.tabs.runtime, std::move(choose), own.changes.last() + between_whispers);
    co_return Json();
}

Task<Json> set_whisper(Voice& voice, PluginCall call) {
    std::vector<std::int64_t> people;
    for (auto id : integers_at(call.arguments, "clientIds")) {
        if (id > 0 && std::ranges::find(people, id) == people.end()) people.push_back(id);
        if (people.size() > most_whisper_people) break;  // too many people already: skip the rest
    }
    Json target;
    if (!people.empty()) {
        target = {{"clientIds", people}, {"channelIds", Json::array()}};
        // The plugin names people by their client numbers on the server of the active tab. The user's
        // microphone may be open on another server, where the same numbers belong to other people. So the
        // whisper target also names the connection.
        if (voice.tabs.active) target["connectionId"] = *voice.tabs.active;
    }
    co_return co_await choose_whisper(voice, std::move(call), std::move(target));
}

// Removes the people that the plugin has chosen for the next whisper. A whisper that has already begun does
// not change: it still reaches only the people chosen for it, until the user releases the key. Otherwise
// everybody would hear words that are meant for a few.
Task<Json> clear_whisper(Voice& voice, PluginCall call) {
    co_return co_await choose_whisper(voice, std::move(call), nullptr);
}

// Finds a sound file. The plugin may leave out its ".wav".
Result<fs::path> find_sound(const PluginFiles& files, const Json& arguments) {
    auto name = trimmed_text_at(arguments, "file");
    for (auto ending : {"", ".wav"}) {
        std::error_code error;
        auto file = file_to_read(files, {{"file", name + ending}}, "file");
        if (!name.empty() && file && fs::is_regular_file(*file, error)) return *file;
    }
    return fail("Sound not found: " + text_at(arguments, "file"));
}

Task<Json> play_sound(Voice& voice, PluginCall call) {
    auto& runtime = voice.tabs.runtime;
    auto turn = co_await call.plugin->of<PluginSounds>().reading.take(runtime);
    CO_TRY(co_await runtime.on_thread([&engine = voice.engine, files = call.plugin->files,
                                       arguments = std::move(call.arguments),
                                       stop = call.plugin->scope.token()]() -> Result<> {
        if (stop.stop_requested()) return {};
        return engine.play_local_sound(TRY(find_sound(files, arguments)), 100, SoundTurn::beside, stop);
    }));
    co_return Json();
}

Task<Json> stop_sound(Voice&, PluginCall) {
    co_return Json();  // does nothing: a plugin cannot stop a sound that only the user hears
}

Task<Json> send_sound(Voice& voice, PluginCall call) {
    auto& runtime = voice.tabs.runtime;
    auto& sounds = call.plugin->of<PluginSounds>();
    Scope sound;
    sound.end_with(call.plugin->scope);
    sound.end_with(sounds.wanted);
    auto turn = co_await sounds.reading.take(runtime);
    auto sent = co_await runtime.on_thread([&engine = voice.engine, files = call.plugin->files,
                                            arguments = std::move(call.arguments),
                                            stop = sound.token()]() -> Result<> {
        if (stop.stop_requested()) return {};
        auto file = TRY(file_to_read(files, arguments, "filePath"));
        std::error_code error;
        if (!fs::is_regular_file(file, error)) return fail("Datei fehlt: " + path_for_plugin(file));
        return engine.play_transmit_sound(
            file, clamp_finite(number_at(arguments, "volume").value_or(1), 0.0, 1.0),
            flag_at(arguments, "hearLocal", true), flag_at(arguments, "muteMic"), stop);
    });
    (sent ? std::exchange(voice.sent_sound, sound) : sound).end();
    CO_TRY(sent);
    co_return Json{{"ok", true}};
}

Task<Json> stop_sent_sound(Voice&, PluginCall call) {
    std::exchange(call.plugin->of<PluginSounds>().wanted, Scope()).end();
    co_return Json{{"ok", true}};
}

}  // namespace

const std::map<std::string, Task<Json> (*)(Voice& voice, PluginCall call)> voice_calls{
    {"voice.setClientVolume", set_volume},    {"voice.setClientMuted", set_muted},
    {"voice.setWhisperTargets", set_whisper}, {"voice.clearWhisper", clear_whisper},
    {"voice.playSound", play_sound},          {"voice.stopSound", stop_sound},
    {"voice.playTransmitSound", send_sound},  {"voice.stopTransmitSound", stop_sent_sound},
};

void serve_voice_calls(Plugins& plugins, Voice& voice) {
    for (auto& [op, carry_out] : voice_calls) plugins.serve(op, std::bind_front(carry_out, std::ref(voice)));
}

Result<std::uint16_t> client_of_call(const Json& arguments) {
    auto id = integer_at(arguments, "clientId");
    if (!id) id = parse_integer(bare_client_id(trimmed_text_at(arguments, "clientId")));
    if (id.value_or(0) < 1 || *id > 0xffff) return fail("Ungültige Client-ID");
    return std::uint16_t(*id);
}

}  // namespace kq
