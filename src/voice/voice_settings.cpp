#include "voice/voice_settings.h"

#include <charconv>
#include <cmath>
#include <set>

#include "base/data_folder.h"
#include "base/numbers.h"

namespace kq {
namespace {

using OrderedJson = nlohmann::ordered_json;

constexpr std::string_view settings_file = "audio-device-prefs.json";
// An empty file with this name means that the user has chosen push-to-talk. It is written if the settings
// cannot be saved, for example because the disk is full. The old settings may keep the microphone open, and
// others would then hear the user without the key. An empty file fits on a full disk.
constexpr std::string_view key_mark = "push-to-talk";

template <class Prefs, class Visit>
void each_field(Prefs& settings, Visit visit) {
    visit("inputDeviceId", settings.input_device_id);
    visit("outputDeviceId", settings.output_device_id);
    visit("inputDeviceName", settings.input_device_name);
    visit("outputDeviceName", settings.output_device_name);
    visit("captureBackend", settings.capture_backend);
    visit("playbackBackend", settings.playback_backend);
    visit("masterVolume", settings.master_volume);
    visit("microphoneVolume", settings.microphone_volume);
    visit("playbackBoost", settings.playback_boost);
    visit("voiceActivation", settings.voice_activation);
    visit("pushToTalk", settings.push_to_talk);
    visit("activationThreshold", settings.activation_threshold);
    visit("rnnoise", settings.rnnoise);
    visit("noiseSuppressionStrength", settings.noise_suppression_strength);
    visit("autoGain", settings.auto_gain);
    visit("echoCancellation", settings.echo_cancellation);
    visit("voiceActivationMode", settings.voice_activation_mode);
}

bool read_value(const Json& value, std::string& field) {
    if (!value.is_string()) return false;
    field = value.get<std::string>();
    return true;
}
bool read_value(const Json& value, std::uint32_t& field) {
    if (!value.is_number_integer() || value < 0 || value > UINT32_MAX) return false;
    field = value.get<std::uint32_t>();
    return true;
}
bool read_value(const Json& value, bool& field) {
    if (!value.is_boolean()) return false;
    field = value.get<bool>();
    return true;
}
bool read_value(const Json& value, float& field) {
    if (!value.is_number()) return false;
    field = float(value.get<double>());
    return true;
}

template <class Value>
const Value& written(const Value& value) {
    return value;
}
// Returns the shortest decimal number that is read as the same float: 37.3 and not 37.29999923706055.
double written(float value) {
    char text[32];
    auto end = std::to_chars(text, text + sizeof text, value).ptr;
    double number = 0;
    if (std::from_chars(text, end, number).ec != std::errc{}) return value;
    return number;
}

template <class Object>
Object to_json(const VoiceSettings& settings) {
    Object object = Object::object();
    each_field(settings, [&](const char* key, const auto& value) { object[key] = written(value); });
    return object;
}

}  // namespace

VoiceSettings load_voice_settings(const fs::path& folder) {
    VoiceSettings settings;
    auto file = read_file(folder / settings_file);
    auto stored = file ? parse_voice_settings(*file) : fail(file.error().text);
    std::error_code ignored;
    if (stored)
        settings = std::move(*stored);
    else
        settings.push_to_talk = fs::exists(folder / settings_file, ignored);
    // An infinite number would be written as null, and the program could not read the whole file any more.
    if (!std::isfinite(settings.activation_threshold)) settings.activation_threshold = 50;
    if (file && !stored)  // the file is damaged, so `update_json_file` copies it and writes a new one
        (void)update_json_file(
            folder, settings_file, [&](Json& value) { value = voice_settings_json(settings); },
            [](const Json&) { return false; });
    settings.push_to_talk |= fs::exists(folder / key_mark, ignored);
    return settings;
}

Result<> store_voice_settings(const fs::path& folder, const VoiceSettings& settings) {
    TRY(make_folder(folder));
    auto stored = write_file(folder / settings_file, voice_settings_text(settings));
    std::error_code ignored;
    if (stored || !settings.push_to_talk)
        fs::remove(folder / key_mark, ignored);
    else
        (void)write_marker_file(folder / key_mark);
    return stored;
}

Result<VoiceSettings> read_voice_settings(const Json& value) {
    VoiceSettings settings;
    std::size_t index = 0;
    std::string wrong;
    each_field(settings, [&](const char* key, auto& field) {
        const Json* given = nullptr;
        if (value.is_array() && index < value.size()) given = &value[index];
        if (value.is_object() && value.contains(key)) given = &value[key];
        ++index;
        if (given && !read_value(*given, field)) wrong = key;
    });
    if (!value.is_object() && !(value.is_array() && value.size() <= index)) return fail("no audio settings");
    if (!wrong.empty()) return fail("audio setting of the wrong form: " + wrong);
    return settings;
}

Result<VoiceSettings> parse_voice_settings(std::string_view file) {
    if (file.starts_with("\xEF\xBB\xBF")) return fail("begins with a byte order mark");
    // If a file contains two values for one setting, it is damaged, because it is unclear which one is right.
    const Json known = voice_settings_json({});
    std::set<std::string> seen;
    bool repeated = false;
    auto watch = [&](int depth, Json::parse_event_t event, Json& parsed) {
        if (depth == 1 && event == Json::parse_event_t::key) {
            auto key = parsed.get<std::string>();
            if (known.contains(key) && !seen.insert(key).second) repeated = true;
        }
        return true;
    };
    Json value = Json::parse(file, watch, false);
    if (value.is_discarded()) return fail("no JSON");
    if (repeated) return fail("a setting stands there twice");
    return read_voice_settings(value);
}

Json voice_settings_json(const VoiceSettings& settings) {
    return to_json<Json>(settings);
}

std::string voice_settings_text(const VoiceSettings& settings) {
    return to_json<OrderedJson>(settings).dump(2, ' ', false, OrderedJson::error_handler_t::replace);
}

float normal_threshold(float threshold) {
    if (!std::isfinite(threshold)) return 50;
    if (threshold <= 0 || threshold >= 1) return clamp_finite(threshold, 0.0f, 100.0f);
    float decibels = clamp_finite(20 * std::log10(threshold), -192.0f, 0.0f);
    return std::round(clamp_finite(100 + 1.92f * decibels, 0.0f, 100.0f));
}

}  // namespace kq
