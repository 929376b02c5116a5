#include "features/voice/voice.h"

#include "session/voice_routing.h"

namespace kq {

Voice::Voice(Router& router, TabRegistry& tabs_, AudioSystem& audio, Keyboard& keyboard)
    : tabs(tabs_),
      // The engine speaks from its own threads.
      engine(
          audio, tabs.data_dir,
          {.uplink =
               [this](UplinkFrame frame) {
                   tabs.runtime.post([this, frame = std::move(frame)] { forward_voice_uplink(tabs, frame); });
               },
           .talk =
               [this](TalkUpdate update) {
                   tabs.runtime.post([this, update] { apply_talk_update(tabs, update); });
               },
           .changed = [this] { tabs.runtime.post([this] { show_state(); }); },
           .microphone_level =
               [this](float level) {
                   tabs.runtime.post(
                       [this, level] { emit_event(tabs.events, "voice:on-mic-level", {{"level", level}}); });
               }}),
      keys(tabs, engine, keyboard),
      positions(read_json_file(tabs.data_dir, positions_file)) {
    tabs.voice = {
        .apply_routing =
            [this](const VoiceRouting& routing) {
                engine.apply_routing(routing);
                show_state();
            },
        .remove_connection = [this](const std::string& id) { engine.remove_connection(id); },
        .talking_clients = [this](const std::string& id) { return engine.talking_clients(id); },
        .is_transmitting = [this] { return engine.is_transmitting(); },
        .play = [this](const std::string& id, VoicePacket packet) { engine.receive(id, std::move(packet)); },
        .forget_whisper = [this] { keys.forget_whisper(); }};
    add_sound_requests(router, *this);
    add_talk_key_requests(router, *this);
    sync_voice_routing(tabs);
    tabs.runtime.spawn(sweep_talking_clients(tabs));
}

Json Voice::state() const {
    AudioPrefs prefs = engine.prefs();
    ShownMicrophone microphone = shown_microphone(tabs);
    Error trouble = engine.device_error();
    Json state{
        {"muted", microphone.muted},
        {"deafened", microphone.deafened},
        {"talking", engine.is_transmitting()},
        {"inputDeviceId", prefs.input_device_id},
        {"outputDeviceId", prefs.output_device_id},
        {"voiceActivation", prefs.voice_activation},
        {"pushToTalk", prefs.push_to_talk},
        {"pttHeld", engine.is_ptt_held()},
        {"activationThreshold", prefs.activation_threshold},
        {"micElsewhereActive", microphone.elsewhere},
        {"nativeVoice", true},
        {"whisperTarget", keys.whisper_target()},
        {"whisperHeld", engine.is_whispering()},
        {"audioError", trouble.text},
        {"audioErrorKind", trouble.kind},
    };
    if (WhisperTargets list = engine.whisper_list(); list != WhisperTargets{})
        state["whisperList"] = {{"clientIds", list.client_ids}, {"channelIds", list.channel_ids}};
    return state;
}

void Voice::show_state() {
    Json now = state();
    if (now == shown_state) return;
    shown_state = now;
    emit_event(tabs.events, "voice:on-state-changed", std::move(now));
}

}  // namespace kq
