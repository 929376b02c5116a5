#include <charconv>
#include <cmath>
#include <set>

#include "base/files.h"
#include "base/json.h"
#include "base/numbers.h"
#include "features/voice/voice.h"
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

void set_noise_suppression(VoiceSettings& settings, std::uint32_t strength) {
    settings.noise_suppression_strength = strength;
    settings.rnnoise = strength != 0;
}

// Merges a page's settings into the stored ones; a value of the wrong form leaves all as they were.
void apply_settings(VoiceSettings& settings, const Json& payload) {
    if (payload.is_object()) {
        Json merged = voice_settings_json(settings);
        merged.update(payload);
        if (auto read = read_voice_settings(merged)) settings = std::move(*read);
        auto rnnoise = member(payload, "rnnoise");
        if (!payload.contains("noiseSuppressionStrength") && rnnoise && rnnoise->is_boolean())
            settings.noise_suppression_strength = rnnoise->get<bool>() ? 70 : 0;
    }
    settings.master_volume = std::min(settings.master_volume, 100u);
    settings.microphone_volume = std::min(settings.microphone_volume, 300u);
    settings.playback_boost = std::clamp(settings.playback_boost, 100u, 200u);
    settings.noise_suppression_strength = std::min(settings.noise_suppression_strength, 100u);
    settings.activation_threshold = normal_threshold(settings.activation_threshold);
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

}  // namespace

void add_sound_requests(Router& router, Voice& voice) {
    TabRegistry& tabs = voice.tabs;
    Runtime& runtime = tabs.runtime;
    VoiceEngine& engine = voice.engine;
    auto answer = [&](const char* channel, std::function<Json(IpcRequest&)> function) {
        router.add(channel, [function](IpcRequest& request) -> Task<Json> { co_return function(request); });
    };
    // Changes settings, and then answers.
    auto change = [&](const char* channel, std::function<void(VoiceSettings&, const Json&)> function,
                      std::function<Json()> reply) {
        answer(channel, [=, &voice](auto& request) {
            voice.engine.change_settings(
                [&](VoiceSettings& settings) { function(settings, request.payload); });
            voice.keep_settings();
            voice.show_state();
            return reply();
        });
    };
    auto nothing = [] { return Json(); };
    auto state = [&voice] { return voice.state(); };
    auto stored = [&engine] { return voice_settings_json(engine.settings()); };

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
    auto set_input = [](VoiceSettings& settings, const DeviceChoice& choice) {
        settings.input_device_id = choice.id.empty() ? "default" : choice.id;
        settings.input_device_name = choice.name;
    };
    auto reopened = [=, &engine] {
        engine.reopen_devices();
        return state();
    };
    change(
        "voice:set-input-device",
        [=](VoiceSettings& settings, const Json& payload) { set_input(settings, device_choice(payload)); },
        reopened);
    change(
        "voice:set-output-device",
        [](VoiceSettings& settings, const Json& payload) {
            DeviceChoice choice = device_choice(payload);
            settings.output_device_id = choice.id.empty() ? "default" : choice.id;
            settings.output_device_name = choice.name;
        },
        reopened);
    change(
        "voice:set-audio-backends",
        [](VoiceSettings& settings, const Json& payload) {
            if (auto backend = optional_text_at(payload, "captureBackend"))
                settings.capture_backend = *backend;
            if (auto backend = optional_text_at(payload, "playbackBackend"))
                settings.playback_backend = *backend;
        },
        nothing);
    answer("voice:recover-capture-after-media", [&engine](auto&) {
        engine.reopen_devices();
        return Json();
    });
    // The windows that show a level, until their pages have gone.
    auto testers = std::make_shared<std::map<std::string, Scope::Ending>>();
    auto stop_test = [testers, &engine](const std::string& window) {
        if (auto tester = testers->extract(window)) tester.mapped().withdraw();
        engine.set_microphone_test(!testers->empty());
    };
    answer("voice:start-mic-level-test", [=, &engine, &voice](auto& request) {
        if (request.page.has_ended()) return Json();
        if (!testers->contains(request.window))
            (*testers)[request.window] =
                request.page.at_end([stop_test, window = request.window] { stop_test(window); });
        engine.set_microphone_test(true);
        DeviceChoice choice{request.text("inputDeviceId"), request.text("inputDeviceName")};
        if (!choice.id.empty() && choice.id != engine.settings().input_device_id) {
            engine.change_settings([&](VoiceSettings& settings) { set_input(settings, choice); });
            reopened();
            voice.keep_settings();
            voice.show_state();
        }
        return Json();
    });
    answer("voice:stop-mic-level-test", [stop_test](auto& request) {
        stop_test(request.window);
        return Json();
    });

    // Settings.
    change(
        "voice:set-master-volume",
        [](VoiceSettings& settings, const Json& payload) {
            settings.master_volume = percent(payload, 100, 0, 100);
        },
        nothing);
    change(
        "voice:set-microphone-volume",
        [](VoiceSettings& settings, const Json& payload) {
            settings.microphone_volume = percent(payload, 100, 0, 300);
        },
        nothing);
    change(
        "voice:set-playback-boost",
        [](VoiceSettings& settings, const Json& payload) {
            settings.playback_boost = percent(payload, 100, 100, 200);
        },
        nothing);
    change(
        "voice:set-noise-suppression-strength",
        [](VoiceSettings& settings, const Json& payload) {
            set_noise_suppression(settings, percent(payload, 0, 0, 100));
        },
        ok);
    change(
        "voice:set-rnnoise",
        [](VoiceSettings& settings, const Json& payload) {
            set_noise_suppression(settings, payload == true ? 70 : 0);
        },
        ok);
    change(
        "voice:set-auto-gain",
        [](VoiceSettings& settings, const Json& payload) { settings.auto_gain = payload == true; }, ok);
    change(
        "voice:set-echo-cancellation",
        [](VoiceSettings& settings, const Json& payload) { settings.echo_cancellation = payload == true; },
        ok);
    change(
        "voice:set-voice-activation-mode",
        [](VoiceSettings& settings, const Json& payload) {
            std::string mode = text_or_member(payload, "mode");
            settings.voice_activation_mode = mode == "hybrid" || mode == "automatic" ? mode : "volume-gate";
        },
        ok);
    change(
        "voice:set-voice-activation",
        [](VoiceSettings& settings, const Json& payload) {
            settings.voice_activation = flag_at(payload, "enabled", true);
            if (auto threshold = lenient_number(member(payload, "threshold")))
                settings.activation_threshold = normal_threshold(float(*threshold));
            settings.push_to_talk = flag_at(payload, "pushToTalk", settings.push_to_talk);
        },
        nothing);
    change("voice:apply-audio-settings", apply_settings, [=, &engine] {
        engine.reopen_devices();
        return stored();
    });
    answer("voice:apply-startup-preferences", [=, &engine, &voice](auto& request) {
        auto devices = [&] {
            VoiceSettings settings = engine.settings();
            return std::tuple(settings.input_device_id, settings.output_device_id, settings.capture_backend,
                              settings.playback_backend);
        };
        auto before = devices();
        engine.change_settings([&](VoiceSettings& settings) { apply_settings(settings, request.payload); });
        if (devices() != before) engine.reopen_devices();
        voice.keep_settings();
        voice.show_state();
        return Json();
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
    answer("voice:play-test-sound", [&engine](auto&) {
        engine.play_test_sound();
        return Json();
    });
}

}  // namespace kq
