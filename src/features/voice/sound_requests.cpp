#include <charconv>
#include <cmath>
#include <set>

#include "base/files.h"
#include "base/json.h"
#include "base/numbers.h"
#include "features/voice/voice.h"
#include "session/current_tab.h"
#include "session/mute.h"

namespace kq {
namespace {

// Sliders send numbers, old pages texts.
std::optional<double> lenient_number(const Json* value) {
    if (!value) return {};
    if (value->is_number()) return value->get<double>();
    if (!value->is_string()) return {};
    std::string_view text = value->get_ref<const std::string&>();
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    double number = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc{} || end != text.data() + text.size()) return {};
    return number;
}

std::uint32_t percent(const Json& payload, double fallback, double low, double high) {
    double value = lenient_number(&payload).value_or(fallback);
    return saturate<std::uint32_t>(std::round(clamp_finite(value, low, high)));
}

void set_noise_suppression(AudioPrefs& prefs, std::uint32_t strength) {
    prefs.noise_suppression_strength = strength;
    prefs.rnnoise = strength != 0;
}

// Merges a page's settings into the stored ones; a value of the wrong form leaves all as they were.
void apply_settings(AudioPrefs& prefs, const Json& payload) {
    if (payload.is_object()) {
        Json merged = audio_prefs_json(prefs);
        merged.update(payload);
        if (auto read = read_audio_prefs(merged)) prefs = std::move(*read);
        auto rnnoise = member(payload, "rnnoise");
        if (!payload.contains("noiseSuppressionStrength") && rnnoise && rnnoise->is_boolean())
            prefs.noise_suppression_strength = rnnoise->get<bool>() ? 70 : 0;
    }
    prefs.master_volume = std::min(prefs.master_volume, 100u);
    prefs.microphone_volume = std::min(prefs.microphone_volume, 300u);
    prefs.playback_boost = std::clamp(prefs.playback_boost, 100u, 200u);
    prefs.noise_suppression_strength = std::min(prefs.noise_suppression_strength, 100u);
    prefs.activation_threshold = normal_threshold(prefs.activation_threshold);
}

struct DeviceChoice {
    std::string id, name;
};

DeviceChoice device_choice(const Json& payload) {
    if (!payload.is_string()) return {text_at(payload, "id"), text_at(payload, "name")};
    auto id = payload.get<std::string>();
    return {id, id.starts_with("ma-") ? id.substr(3) : id};
}

Json device_list(const AudioDevices& devices) {
    auto entries = [](const std::vector<std::string>& names, const std::string& default_name,
                      const char* default_key) {
        Json list = Json::array();
        for (const std::string& name : names)
            list.push_back({{"id", "ma-" + name},
                            {"name", name},
                            {"driver", "wasapi"},
                            {"isDefault", name == default_name},
                            {default_key, name == default_name}});
        return list;
    };
    return {{"inputs", entries(devices.inputs, devices.default_input, "inputDefault")},
            {"outputs", entries(devices.outputs, devices.default_output, "outputDefault")}};
}

Json ok() {
    return {{"ok", true}};
}

Task<> save_settings(Runtime& runtime, VoiceEngine& engine) {
    auto saved = co_await runtime.on_pool([&engine] { return engine.save_prefs(); });
    if (!saved) co_return fail("Einstellungen nicht gespeichert: " + saved.error().text);
    co_return saved;
}

}  // namespace

void add_sound_requests(Router& router, Voice& voice) {
    TabRegistry& tabs = voice.tabs;
    Runtime& runtime = tabs.runtime;
    VoiceEngine& engine = voice.engine;
    auto answer = [&](const char* channel, std::function<Json(const IpcRequest&)> function) {
        router.add(channel, [function](IpcRequest& request) -> Task<Json> { co_return function(request); });
    };
    auto save = [&runtime, &engine] { return save_settings(runtime, engine); };
    // Changes settings, saves them, and then answers.
    auto change = [&](const char* channel, std::function<void(AudioPrefs&, const Json&)> function,
                      std::function<Json()> reply) {
        router.add(channel, [=, &voice](IpcRequest& request) -> Task<Json> {
            voice.engine.change_prefs([&](AudioPrefs& prefs) { function(prefs, request.payload); });
            auto saved = co_await save();
            voice.show_state();
            Json answered = reply();
            CO_TRY(std::move(saved));
            co_return answered;
        });
    };
    auto nothing = [] { return Json(); };
    auto state = [&voice] { return voice.state(); };
    auto stored = [&engine] { return audio_prefs_json(engine.prefs()); };

    answer("voice:get-state", [=](auto&) { return state(); });
    answer("voice:set-muted", [=, &tabs](auto& request) {
        set_input_muted(tabs, request.payload == true);
        return state();
    });
    answer("voice:set-deafened", [=, &tabs](auto& request) {
        set_output_muted(tabs, request.payload == true);
        return state();
    });

    // Devices.
    router.add("voice:get-devices", [&runtime, &engine](IpcRequest&) -> Task<Json> {
        co_return device_list(CO_TRY(co_await runtime.on_pool([&engine] { return engine.devices(); })));
    });
    auto set_input = [](AudioPrefs& prefs, const DeviceChoice& choice) {
        prefs.input_device_id = choice.id.empty() ? "default" : choice.id;
        prefs.input_device_name = choice.name;
    };
    auto reopened = [=, &engine] {
        engine.reopen_devices();
        return state();
    };
    change(
        "voice:set-input-device",
        [=](AudioPrefs& prefs, const Json& payload) { set_input(prefs, device_choice(payload)); }, reopened);
    change(
        "voice:set-output-device",
        [](AudioPrefs& prefs, const Json& payload) {
            DeviceChoice choice = device_choice(payload);
            prefs.output_device_id = choice.id.empty() ? "default" : choice.id;
            prefs.output_device_name = choice.name;
        },
        reopened);
    change(
        "voice:set-audio-backends",
        [](AudioPrefs& prefs, const Json& payload) {
            if (auto backend = optional_text_at(payload, "captureBackend")) prefs.capture_backend = *backend;
            if (auto backend = optional_text_at(payload, "playbackBackend"))
                prefs.playback_backend = *backend;
        },
        nothing);
    answer("voice:recover-capture-after-media", [&engine](auto&) {
        engine.reopen_devices();
        return Json();
    });
    // The windows that show a level.
    auto testers = std::make_shared<std::set<std::string>>();
    router.add("voice:start-mic-level-test", [=, &engine, &voice](IpcRequest& request) -> Task<Json> {
        testers->insert(request.window);
        engine.set_microphone_test(true);
        DeviceChoice choice{request.text("inputDeviceId"), request.text("inputDeviceName")};
        if (!choice.id.empty() && choice.id != engine.prefs().input_device_id) {
            engine.change_prefs([&](AudioPrefs& prefs) { set_input(prefs, choice); });
            reopened();
            voice.show_state();
            CO_TRY(co_await save());
        }
        co_return nullptr;
    });
    answer("voice:stop-mic-level-test", [=, &engine](auto& request) {
        testers->erase(request.window);
        engine.set_microphone_test(!testers->empty());
        return Json();
    });

    // Settings.
    change(
        "voice:set-master-volume",
        [](AudioPrefs& prefs, const Json& payload) { prefs.master_volume = percent(payload, 100, 0, 100); },
        nothing);
    change(
        "voice:set-microphone-volume",
        [](AudioPrefs& prefs, const Json& payload) {
            prefs.microphone_volume = percent(payload, 100, 0, 300);
        },
        nothing);
    change(
        "voice:set-playback-boost",
        [](AudioPrefs& prefs, const Json& payload) {
            prefs.playback_boost = percent(payload, 100, 100, 200);
        },
        nothing);
    change(
        "voice:set-noise-suppression-strength",
        [](AudioPrefs& prefs, const Json& payload) {
            set_noise_suppression(prefs, percent(payload, 0, 0, 100));
        },
        ok);
    change(
        "voice:set-rnnoise",
        [](AudioPrefs& prefs, const Json& payload) {
            set_noise_suppression(prefs, payload == true ? 70 : 0);
        },
        ok);
    change(
        "voice:set-auto-gain",
        [](AudioPrefs& prefs, const Json& payload) { prefs.auto_gain = payload == true; }, ok);
    change(
        "voice:set-echo-cancellation",
        [](AudioPrefs& prefs, const Json& payload) { prefs.echo_cancellation = payload == true; }, ok);
    change(
        "voice:set-voice-activation-mode",
        [](AudioPrefs& prefs, const Json& payload) {
            std::string mode = text_or_member(payload, "mode");
            prefs.voice_activation_mode = mode == "hybrid" || mode == "automatic" ? mode : "volume-gate";
        },
        ok);
    change(
        "voice:set-voice-activation",
        [](AudioPrefs& prefs, const Json& payload) {
            prefs.voice_activation = flag_at(payload, "enabled", true);
            if (auto threshold = lenient_number(member(payload, "threshold")))
                prefs.activation_threshold = normal_threshold(float(*threshold));
            prefs.push_to_talk = flag_at(payload, "pushToTalk", prefs.push_to_talk);
        },
        nothing);
    change("voice:apply-audio-settings", apply_settings, [=, &engine] {
        engine.reopen_devices();
        return stored();
    });
    router.add("voice:apply-startup-preferences", [=, &engine, &voice](IpcRequest& request) -> Task<Json> {
        auto devices = [&] {
            AudioPrefs prefs = engine.prefs();
            return std::tuple(prefs.input_device_id, prefs.output_device_id, prefs.capture_backend,
                              prefs.playback_backend);
        };
        auto before = devices();
        engine.change_prefs([&](AudioPrefs& prefs) { apply_settings(prefs, request.payload); });
        if (devices() != before) engine.reopen_devices();
        voice.show_state();
        CO_TRY(co_await save());
        co_return nullptr;
    });
    answer("voice:get-persisted-audio-preferences", [=](auto&) { return stored(); });

    // How the others sound.
    answer("voice:set-client-local-audio", [&](auto& request) {
        std::string person = request.text("uniqueId");
        if (person.empty()) {
            auto tab = tabs.find(
                optional_text_at(request.payload, "connectionId").value_or(tabs.active.value_or("")));
            auto client = tab ? tab->session.clients.find(request.integer("clientId").value_or(0)) : nullptr;
            if (client) person = prop_text(*client, "client_unique_identifier");
        }
        if (person.empty()) return Json();
        ClientAudio audio{.volume = lenient_number(member(request.payload, "volume")),
                          .latency_ms = lenient_number(member(request.payload, "latencyMs"))};
        if (auto muted = member(request.payload, "muted"); muted && muted->is_boolean())
            audio.muted = *muted == true;
        voice.set_person_audio(person, audio);
        return Json();
    });
    answer("voice:get-spatial-state", [&voice](auto&) { return voice.positions.state(); });
    router.add("voice:set-spatial-state", [&voice](IpcRequest& request) -> Task<Json> {
        Positions& positions = voice.positions;
        auto tab = find_current_tab(voice.tabs, request);
        bool file_changed = positions.change(request.payload, tab ? tab->session.id : "");
        Json result = positions.state();
        emit_event(voice.tabs.events, "voice:on-spatial-changed", result);
        if (file_changed) CO_TRY(co_await voice.positions_file.save(positions.file()));
        co_return result;
    });

    answer("voice:play-test-sound", [&engine](auto&) {
        engine.play_test_sound();
        return Json();
    });
}

}  // namespace kq
