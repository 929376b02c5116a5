/*
 * Answers the `voice:` requests with which pages read and change sound settings, mute, list
 * devices and test the microphone. `add_sound_requests` registers two tables with the router: a
 * row of `changes` pairs a function that edits `VoiceSettings` with one that builds the answer,
 * while `requests` holds handlers that do their own work. Edits go through `change`, which hands
 * them to the engine, keeps the settings and shows the new state; only then is the answer built or
 * a device reopened. The level tests are the one part with state of its own, shared by their start
 * and stop handlers.
 */
#include <charconv>
#include <cmath>
#include <set>

#include "base/files.h"
#include "base/json.h"
#include "base/numbers.h"
#include "features/voice/voice.h"
#include "session/mute.h"
#include "session/properties.h"

namespace kq {
namespace {

// Reads a number from a number or a text: sliders send numbers, old pages send texts.
std::optional<double> lenient_number(const Json* value) {
    if (!value) return {};
    if (value->is_number()) return value->get<double>();
    if (!value->is_string()) return {};
    std::string_view text = value->get_ref<const std::string&>();
    // `from_chars` does not accept a leading plus, so it is removed here: "+5" gives 5. "+-5"
    // keeps its plus and is refused below, because otherwise it would be read as -5.
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    double number = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // The whole text must be a number: "50%" and an empty text give nothing, not 50 or 0. But
    // "inf" and "nan" are numbers to `from_chars`, so a result need not be finite.
    if (error != std::errc{} || end != text.data() + text.size()) return {};
    return number;
}

// Turns a payload into a whole number from `low` to `high`. With the limits 0 and 300, "79.6"
// gives 80 and 350 gives 300. A payload that is no number gives `fallback`, not the value stored
// so far.
std::uint32_t percent(const Json& payload, double fallback, double low, double high) {
    double value = lenient_number(&payload).value_or(fallback);
    return saturate<std::uint32_t>(std::round(clamp_finite(value, low, high)));
}

// Keeps the switch and the strength in agreement: strength 0 means off, and any other strength
// means on.
void set_noise_suppression(VoiceSettings& settings, std::uint32_t strength) {
    settings.noise_suppression_strength = strength;
    settings.rnnoise = strength != 0;
}

// Merges a page's settings into the stored ones. If any value has the wrong type, none of them is changed.
void apply_settings(VoiceSettings& settings, const Json& payload) {
    if (payload.is_object()) {
        // The payload is laid over a full copy of the stored settings, so members that the page
        // leaves out keep their values.
        Json merged = voice_settings_json(settings);
        merged.update(payload);
        if (auto read = read_voice_settings(merged)) settings = std::move(*read);
        // A page may send only the switch. It is turned into a strength here, with the same 70 and
        // 0 as in `switch_suppression`. If the payload also names a strength, that one counts.
        auto rnnoise = member(payload, "rnnoise");
        if (!payload.contains("noiseSuppressionStrength") && rnnoise && rnnoise->is_boolean())
            settings.noise_suppression_strength = rnnoise->get<bool>() ? 70 : 0;
    }
    // These limits apply even if the payload was no object, so stored values are brought into
    // range too. They match the ranges of the single volume requests in `changes`. The boost needs
    // a lower limit as well, since it starts at 100.
    settings.master_volume = std::min(settings.master_volume, 100u);
    settings.microphone_volume = std::min(settings.microphone_volume, 300u);
    settings.playback_boost = std::clamp(settings.playback_boost, 100u, 200u);
    settings.noise_suppression_strength = std::min(settings.noise_suppression_strength, 100u);
    settings.activation_threshold = normal_threshold(settings.activation_threshold);
}

struct DeviceChoice {
    std::string id, name;
};

// A page sends either an object with id and name, or only the id as a text. For a text, the name
// is the id without the prefix that `device_list` puts there: "ma-Headset" gives the name
// "Headset". A text without the prefix serves as both.
DeviceChoice device_choice(const Json& payload) {
    if (!payload.is_string()) return {text_at(payload, "id"), text_at(payload, "name")};
    auto id = payload.get<std::string>();
    return {id, id.starts_with("ma-") ? id.substr(3) : id};
}

// The id is made from the name alone, so two devices with equal names get equal ids. The default
// device is marked twice, under `isDefault` and under a key that differs between inputs and
// outputs.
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
    Json outputs = entries(devices.outputs, devices.default_output, "outputDefault");
    // The mark is added only where it applies; other outputs lack the member instead of having it
    // set to false.
    for (Json& output : outputs)
        if (devices.bluetooth_outputs_alone.contains(output["name"])) output["lacksMicrophone"] = true;
    return {{"inputs", entries(devices.inputs, devices.default_input, "inputDefault")},
            {"outputs", std::move(outputs)}};
}

// ---- Requests that change settings. Each change is stored and sent to all pages before the answer.

void set_input(VoiceSettings& settings, const DeviceChoice& choice) {
    // An empty id is stored as "default", while the name is stored as given.
    settings.input_device_id = choice.id.empty() ? "default" : choice.id;
    settings.input_device_name = choice.name;
}

void choose_input(VoiceSettings& settings, const Json& payload) {
    set_input(settings, device_choice(payload));
}

void choose_output(VoiceSettings& settings, const Json& payload) {
    DeviceChoice choice = device_choice(payload);
    settings.output_device_id = choice.id.empty() ? "default" : choice.id;
    settings.output_device_name = choice.name;
}

void choose_backends(VoiceSettings& settings, const Json& payload) {
    if (auto backend = optional_text_at(payload, "captureBackend")) settings.capture_backend = *backend;
    if (auto backend = optional_text_at(payload, "playbackBackend")) settings.playback_backend = *backend;
}

// The member and its limits are template arguments, so each use is a plain function that fits into
// the `changes` table. An unreadable payload sets 100.
template <std::uint32_t VoiceSettings::* volume, int low, int high>
void set_volume(VoiceSettings& settings, const Json& payload) {
    settings.*volume = percent(payload, 100, low, high);
}

template <bool VoiceSettings::* flag>
void set_flag(VoiceSettings& settings, const Json& payload) {
    // Only the JSON value true turns the flag on. The text "true", the number 1 and null turn it
    // off.
    settings.*flag = payload == true;
}

void set_suppression_strength(VoiceSettings& settings, const Json& payload) {
    // An unreadable payload counts as 0 and so turns suppression off, as does 0.4, which is
    // rounded to 0.
    set_noise_suppression(settings, percent(payload, 0, 0, 100));
}

void switch_suppression(VoiceSettings& settings, const Json& payload) {
    set_noise_suppression(settings, payload == true ? 70 : 0);
}

void set_activation_mode(VoiceSettings& settings, const Json& payload) {
    std::string mode = text_or_member(payload, "mode");
    // An unknown or empty mode becomes "volume-gate", so only these three values are ever stored
    // here.
    settings.voice_activation_mode = mode == "hybrid" || mode == "automatic" ? mode : "volume-gate";
}

void set_activation(VoiceSettings& settings, const Json& payload) {
    settings.voice_activation = flag_at(payload, "enabled", true);
    // A missing or unreadable threshold leaves the stored one as it is.
    if (auto threshold = lenient_number(member(payload, "threshold")))
        settings.activation_threshold = normal_threshold(float(*threshold));
    settings.push_to_talk = flag_at(payload, "pushToTalk", settings.push_to_talk);
}

Json nothing(Voice&) {
    return nullptr;
}
Json ok(Voice&) {
    return {{"ok", true}};
}
Json stored(Voice& voice) {
    return voice_settings_json(voice.engine.settings());
}
Json reopened(Voice& voice) {
    voice.engine.reopen_devices();
    return voice.state();
}
Json reopened_and_stored(Voice& voice) {
    voice.engine.reopen_devices();
    return stored(voice);
}

// One setting request. `apply` edits the settings inside `change`; `reply` runs afterwards, so it
// sees the new settings and can reopen devices with them.
struct Change {
    const char* channel;
    void (*apply)(VoiceSettings& settings, const Json& payload);
    Json (*reply)(Voice& voice);
};
constexpr Change changes[] = {
    {"voice:set-input-device", choose_input, reopened},
    {"voice:set-output-device", choose_output, reopened},
    {"voice:set-audio-backends", choose_backends, nothing},
    {"voice:set-master-volume", set_volume<&VoiceSettings::master_volume, 0, 100>, nothing},
    {"voice:set-microphone-volume", set_volume<&VoiceSettings::microphone_volume, 0, 300>, nothing},
    {"voice:set-playback-boost", set_volume<&VoiceSettings::playback_boost, 100, 200>, nothing},
    {"voice:set-noise-suppression-strength", set_suppression_strength, ok},
    {"voice:set-rnnoise", switch_suppression, ok},
    {"voice:set-auto-gain", set_flag<&VoiceSettings::auto_gain>, ok},
    {"voice:set-echo-cancellation", set_flag<&VoiceSettings::echo_cancellation>, ok},
    {"voice:set-voice-activation-mode", set_activation_mode, ok},
    {"voice:set-voice-activation", set_activation, nothing},
    {"voice:apply-audio-settings", apply_settings, reopened_and_stored},
};

void change(Voice& voice, const std::function<void(VoiceSettings&)>& apply) {
    // The engine must take the change first: the two calls below receive no settings and can only
    // work from what is already in place.
    voice.engine.change_settings(apply);
    voice.keep_settings();
    voice.show_state();
}

// ---- Other requests

Json get_state(Voice& voice, IpcRequest&) {
    return voice.state();
}

Json mute(Voice& voice, IpcRequest& request) {
    auto tab = voice.tabs.active_tab();
    // Anything but true asks to open the microphone. Without an active tab, the request goes to
    // `set_input_muted` as usual.
    if (request.payload != true && tab && !tab->session.is_connected())
        // The active tab is disconnected, so nobody would hear the user there. Instead, open the microphone
        // on the tab where it was open before the user muted it. If that is not possible, for example because
        // the user has switched tabs since, the microphone opens on the active tab.
        open_microphone_again(voice.tabs);
    else
        set_input_muted(voice.tabs, request.payload == true);
    return voice.state();
}

Json deafen(Voice& voice, IpcRequest& request) {
    set_output_muted(voice.tabs, request.payload == true);
    return voice.state();
}

Json get_settings(Voice& voice, IpcRequest&) {
    return stored(voice);
}

Json recover_capture(Voice& voice, IpcRequest&) {
    voice.engine.reopen_devices();
    return nullptr;
}

// Reopens the sound devices only if the settings choose different ones.
Json apply_at_start(Voice& voice, IpcRequest& request) {
    auto devices = [&] {
        VoiceSettings settings = voice.engine.settings();
        // The tuple holds copies, so `before` keeps the old choice while `change` edits the
        // settings.
        return std::tuple(settings.input_device_id, settings.output_device_id, settings.capture_backend,
                          settings.playback_backend);
    };
    auto before = devices();
    change(voice, [&](VoiceSettings& settings) { apply_settings(settings, request.payload); });
    if (devices() != before) voice.engine.reopen_devices();
    return nullptr;
}

Json set_person(Voice& voice, IpcRequest& request) {
    TabRegistry& tabs = voice.tabs;
    std::string person = request.text("uniqueId");
    if (person.empty()) {
        // Without a unique id, the person is looked up by client number, in the named tab or else
        // in the active one. If nobody is found, nothing is stored.
        auto tab =
            tabs.find(optional_text_at(request.payload, "connectionId").value_or(tabs.active.value_or("")));
        auto client = tab ? tab->session.clients.find(request.integer("clientId").value_or(0)) : nullptr;
        if (client) person = prop_text(*client, "client_unique_identifier");
    }
    if (person.empty()) return nullptr;
    // A volume or latency that is missing or unreadable stays empty, and `muted` is touched only
    // for a real boolean.
    ClientAudio audio{.volume = lenient_number(member(request.payload, "volume")),
                      .latency_ms = lenient_number(member(request.payload, "latencyMs"))};
    if (auto muted = member(request.payload, "muted"); muted && muted->is_boolean())
        audio.muted = *muted == true;
    voice.set_person_audio(person, audio);
    return nullptr;
}

Json play_test_sound(Voice& voice, IpcRequest&) {
    voice.engine.play_test_sound();
    return nullptr;
}

constexpr std::pair<const char*, Json (*)(Voice&, IpcRequest&)> requests[] = {
    {"voice:get-state", get_state},
    {"voice:set-muted", mute},
    {"voice:set-deafened", deafen},
    {"voice:get-persisted-audio-preferences", get_settings},
    {"voice:recover-capture-after-media", recover_capture},
    {"voice:apply-startup-preferences", apply_at_start},
    {"voice:set-client-local-audio", set_person},
    {"voice:play-test-sound", play_test_sound},
};

// The windows in which the user is testing the microphone, and which show its level. A window is removed when
// its page ends the test or is gone.
class LevelTests {
  public:
    explicit LevelTests(Voice& voice) : voice(voice) {}

    void start(IpcRequest& request) {
        // A page that is gone can no longer end its test, so none is started for it.
        if (request.page.has_ended()) return;
        // A window that starts twice keeps its first entry. The callback copies the window's name
        // because it runs long after the request.
        if (!windows.contains(request.window))
            windows[request.window] = request.page.at_end([this, window = request.window] { stop(window); });
        voice.engine.set_microphone_test(true);
        DeviceChoice choice{request.text("inputDeviceId"), request.text("inputDeviceName")};
        if (choice.id.empty() || choice.id == voice.engine.settings().input_device_id) return;
        // The chosen device becomes the stored input device, not just the one for this test;
        // `stop` does not change it back.
        change(voice, [&](VoiceSettings& settings) { set_input(settings, choice); });
        voice.engine.reopen_devices();
    }

    void stop(const std::string& window) {
        // Runs both when a page asks and when it ends. Withdrawing the callback keeps it from
        // ending a later test in the same window.
        if (auto ending = windows.extract(window)) ending.mapped().withdraw();
        // If windows A and B are testing, stopping A leaves the test on, and stopping B then turns
        // it off.
        voice.engine.set_microphone_test(!windows.empty());
    }

  private:
    Voice& voice;
    std::map<std::string, Scope::Ending> windows;
};

}  // namespace

// The handlers keep a reference to `voice`, so it must outlive them.
void add_sound_requests(Router& router, Voice& voice) {
    for (auto& [channel, answer] : requests)
        router.add(channel,
                   [&voice, answer](IpcRequest& request) -> Task<Json> { co_return answer(voice, request); });
    for (auto& [channel, apply, reply] : changes)
        router.add(channel, [&voice, apply, reply](IpcRequest& request) -> Task<Json> {
            change(voice, [&](VoiceSettings& settings) { apply(settings, request.payload); });
            co_return reply(voice);
        });
    router.add("voice:get-devices", [&voice](IpcRequest&) -> Task<Json> {
        VoiceEngine& engine = voice.engine;
        // Devices are listed on the pool, so the runtime thread is not held up meanwhile. A
        // failure there becomes the answer.
        co_return device_list(
            CO_TRY(co_await voice.tabs.runtime.on_pool([&engine] { return engine.devices(); })));
    });

    // Both handlers own this object together, so the windows started by one are known to the
    // other.
    auto tests = std::make_shared<LevelTests>(voice);
    router.add("voice:start-mic-level-test", [tests](IpcRequest& request) -> Task<Json> {
        tests->start(request);
        co_return nullptr;
    });
    router.add("voice:stop-mic-level-test", [tests](IpcRequest& request) -> Task<Json> {
        tests->stop(request.window);
        co_return nullptr;
    });
}

}  // namespace kq
