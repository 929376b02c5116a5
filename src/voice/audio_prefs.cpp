#include "voice/audio_prefs.h"

#include <charconv>
#include <cmath>
#include <set>

#include "base/numbers.h"

namespace kq {
namespace {

using OrderedJson = nlohmann::ordered_json;

template <class Prefs, class Visit>
void each_field(Prefs& prefs, Visit visit) {
    visit("inputDeviceId", prefs.input_device_id);
    visit("outputDeviceId", prefs.output_device_id);
    visit("inputDeviceName", prefs.input_device_name);
    visit("outputDeviceName", prefs.output_device_name);
    visit("captureBackend", prefs.capture_backend);
    visit("playbackBackend", prefs.playback_backend);
    visit("masterVolume", prefs.master_volume);
    visit("microphoneVolume", prefs.microphone_volume);
    visit("playbackBoost", prefs.playback_boost);
    visit("voiceActivation", prefs.voice_activation);
    visit("pushToTalk", prefs.push_to_talk);
    visit("activationThreshold", prefs.activation_threshold);
    visit("rnnoise", prefs.rnnoise);
    visit("noiseSuppressionStrength", prefs.noise_suppression_strength);
    visit("autoGain", prefs.auto_gain);
    visit("echoCancellation", prefs.echo_cancellation);
    visit("voiceActivationMode", prefs.voice_activation_mode);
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
// The shortest decimal number that reads back as the same float: 37.3, not 37.29999923706055.
double written(float value) {
    char text[32];
    auto end = std::to_chars(text, text + sizeof text, value).ptr;
    double number = 0;
    if (std::from_chars(text, end, number).ec != std::errc{}) return value;
    return number;
}

template <class Object>
Object to_json(const AudioPrefs& prefs) {
    Object object = Object::object();
    each_field(prefs, [&](const char* key, const auto& value) { object[key] = written(value); });
    return object;
}

}  // namespace

Result<AudioPrefs> read_audio_prefs(const Json& value) {
    AudioPrefs prefs;
    std::size_t index = 0;
    std::string wrong;
    each_field(prefs, [&](const char* key, auto& field) {
        const Json* given = nullptr;
        if (value.is_array() && index < value.size()) given = &value[index];
        if (value.is_object() && value.contains(key)) given = &value[key];
        ++index;
        if (given && !read_value(*given, field)) wrong = key;
    });
    if (!value.is_object() && !(value.is_array() && value.size() <= index)) return fail("no audio settings");
    if (!wrong.empty()) return fail("audio setting of the wrong form: " + wrong);
    return prefs;
}

Result<AudioPrefs> parse_audio_prefs(std::string_view file) {
    if (file.starts_with("\xEF\xBB\xBF")) return fail("begins with a byte order mark");
    // Two values for one setting: nobody knows which one holds.
    const Json settings = audio_prefs_json({});
    std::set<std::string> seen;
    bool repeated = false;
    auto watch = [&](int depth, Json::parse_event_t event, Json& parsed) {
        if (depth == 1 && event == Json::parse_event_t::key) {
            auto key = parsed.get<std::string>();
            if (settings.contains(key) && !seen.insert(key).second) repeated = true;
        }
        return true;
    };
    Json value = Json::parse(file, watch, false);
    if (value.is_discarded()) return fail("no JSON");
    if (repeated) return fail("a setting stands there twice");
    return read_audio_prefs(value);
}

Json audio_prefs_json(const AudioPrefs& prefs) {
    return to_json<Json>(prefs);
}

std::string audio_prefs_text(const AudioPrefs& prefs) {
    return to_json<OrderedJson>(prefs).dump(2, ' ', false, OrderedJson::error_handler_t::replace);
}

float normal_threshold(float threshold) {
    if (!std::isfinite(threshold)) return 50;
    if (threshold <= 0 || threshold >= 1) return clamp_finite(threshold, 0.0f, 100.0f);
    float decibels = clamp_finite(20 * std::log10(threshold), -192.0f, 0.0f);
    return std::round(clamp_finite(100 + 1.92f * decibels, 0.0f, 100.0f));
}

}  // namespace kq
