#include "features/tray/tray.h"

#include <QString>
#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "base/translations.h"
#include "desktop/assets.h"
#include "features/features.h"
#include "features/media/media_state.h"
#include "features/program.h"
#include "features/windows/main_window.h"
#include "session/mute.h"
#include "session/registry.h"
#include "session/tab_losses.h"
#include "session/voice_routing.h"

namespace kq {
namespace {

// the tray icon shows each state at least this long, so that it does not flicker with every short word
constexpr milliseconds shortest_look(150);
constexpr seconds look_for_panel_every(2);
// Desktops restart their panels now and then. So the tray icon counts as gone only if the panel is missing
// for longer than this.
constexpr seconds panel_patience(3);

// Shortens a name and removes its line breaks. Names come from other people, and a line break could fake the
// tooltip's line about the microphone.
std::string on_one_line(const std::string& name) {
    return first_characters(QString::fromStdString(name).simplified().toStdString(), 100);
}

std::string_view speaker_label(const TrayState& state) {
    const bool here = state.on_several_servers;
    if (!state.speaker_muted) return here ? "voice.deafenHere" : "tray.speakerMute";
    if (state.opens_with_sound) return here ? "voice.undeafenBothHere" : "voice.undeafenBoth";
    return here ? "voice.undeafenHere" : "tray.speakerUnmute";
}

}  // namespace

TrayIconKind tray_icon_kind(const TrayState& state) {
    if (state.speaker_muted) return TrayIconKind::speaker_muted;
    if (state.mic_muted) return TrayIconKind::mic_muted;
    return state.talking ? TrayIconKind::talking : TrayIconKind::idle;
}

std::string build_tray_tooltip(const TrayState& state) {
    const auto name = on_one_line(state.name);
    std::string text = lookup_translation("tray.tooltip.app") + "\n";
    for (const auto& each : state.shown)
        text += lookup_translation("media.youShow", {{"name", on_one_line(each)}}) + "\n";
    if (!state.connected)
        text += lookup_translation("tray.tooltip.disconnected");
    else if (!state.on_its_way.empty())
        text += (name.empty() ? "" : name + ": ") + lookup_translation(state.on_its_way);
    else if (name.empty())
        text += lookup_translation("tray.tooltip.connected");
    else
        text += lookup_translation("tray.tooltip.connectedNamed", {{"server", name}});
    if (!state.heard_on.empty())
        text += "\n" + lookup_translation("voice.elsewhereNamed", {{"server", on_one_line(state.heard_on)}});
    switch (tray_icon_kind(state)) {
        case TrayIconKind::idle:
            return text;
        case TrayIconKind::talking:
            return text + "\n" + lookup_translation("tray.tooltip.talking");
        case TrayIconKind::mic_muted:
            return text + "\n" + lookup_translation("tray.tooltip.micMuted");
        case TrayIconKind::speaker_muted:
            return text + "\n" + lookup_translation("tray.tooltip.speakerMuted");
    }
    return text;
}

std::vector<MenuItem> build_tray_menu(const TrayState& state) {
    auto item = [](std::string id, std::string_view label, bool enabled = true) {
        return MenuItem{.id = std::move(id), .label = lookup_translation(label), .enabled = enabled};
    };
    auto turn = [&](std::string id, bool muted) {
        return id + (muted ? " on " : " off ") + state.connection;
    };
    const MenuItem separator{.separator = true};
    auto may_turn = [&](bool muted) { return state.connected && !(state.away && muted); };
    std::vector<MenuItem> menu{
        item("tray:show", "tray.show"),
        item("tray:hide", "tray.hideMain", state.main_window_visible),
        separator,
        item("tray:connect", "tray.connect"),
        {.id = "tray:disconnect - " + state.connection,
         .label = state.has_other_tabs
                      ? lookup_translation("serverTabs.close", {{"name", on_one_line(state.name)}})
                      : lookup_translation("tray.disconnect"),
         .enabled = state.connected},
        separator,
        item(turn("tray:mic", state.mic_muted), state.mic_muted ? "tray.micUnmute" : "tray.micMute",
             may_turn(state.mic_muted)),
        item(turn("tray:speaker", state.speaker_muted), speaker_label(state), may_turn(state.speaker_muted)),
        separator,
        item("tray:quit", "tray.quit"),
    };
    if (!state.shown.empty())
        menu.insert(menu.begin(), {item("tray:stop-sharing", "tray.stopSharing"), separator});
    return menu;
}

TrayControl::TrayControl(Router& router_, TabRegistry& tabs_, Windows& windows_, Quit& quit_)
    : router(router_), tabs(tabs_), windows(windows_), quit(quit_), change(windows_.runtime) {
    for (const Changes& changes : {tabs.changes, windows.language})
        changes.follow(windows.runtime.scope, [this] { change.notify(); });
    windows.follow([this](const WindowEvent& event) {
        using Kind = WindowEvent::Kind;
        if (event.window != "main") return;
        if (event.kind == Kind::focused) shown_for_lost_icon = false;
        if (event.kind != Kind::shown && event.kind != Kind::hidden && event.kind != Kind::destroyed) return;
        main_window_visible = event.kind == Kind::shown;
        change.notify();
    });
    router.add("app:sync-talk-glow-color", [this](IpcRequest& request) -> Task<Json> {
        talk_colour = normalize_talk_colour(request.text("color"));
        change.notify();
        co_return Json{{"ok", true}, {"color", talk_colour}};
    });
}

void TrayControl::follow_tray_event(const TrayEvent& event) {
    if (event.kind == TrayEvent::Kind::item_chosen) handle_tray_menu_event(event.item);
    if (event.kind == TrayEvent::Kind::double_clicked) windows.runtime.spawn(focus_main_window(windows));
}

TrayState TrayControl::capture_tray_state() const {
    const ShownMicrophone microphone = shown_microphone(tabs);
    TrayState state{
        .mic_muted = microphone.muted,
        .speaker_muted = microphone.deafened,
        .opens_with_sound = microphone.opens_with_sound,
        .has_other_tabs = tabs.tabs.size() > 1,
        .on_several_servers =
            std::ranges::count_if(tabs.tabs, [](auto& each) { return each->session.is_connected(); }) > 1,
        .talking = tabs.voice.is_transmitting(),
        .main_window_visible = main_window_visible,
        .language = current_locale(),
        .talk_colour = talk_colour};
    for (auto& each : tabs.tabs)
        for (auto& own : each->of_login<MediaState>().own)
            if (own.running) state.shown.push_back(own.running->name);
    auto tab = tabs.active_tab();
    if (!tab)
        if (auto live = std::ranges::find_if(tabs.tabs, [](auto& each) { return each->session.is_live(); });
            live != tabs.tabs.end())
            tab = *live;
    if (!tab) return state;
    const Session& session = tab->session;
    state.connection = session.id;
    state.name = session.label.empty() ? session.server_name : session.label;
    state.connected = session.is_live();
    if (state.connected && !session.is_connected())
        state.on_its_way = "connection." + state_text(session.state);
    state.away = session.away;
    if (auto heard = tabs.transmit ? tabs.find(*tabs.transmit) : nullptr; heard && heard != tab)
        state.heard_on = heard->session.label;
    return state;
}

void TrayControl::ask(std::string channel, Json payload) {
    windows.runtime.spawn([this, channel = std::move(channel), payload = std::move(payload)]() -> Task<> {
        CO_TRY(co_await router.dispatch(channel, payload, "main"));
        co_return Result<>();
    });
}

void TrayControl::handle_tray_menu_event(std::string_view item) {
    auto word = [&] {
        auto end = std::min(item.find(' '), item.size());
        auto first = item.substr(0, end);
        item.remove_prefix(std::min(end + 1, item.size()));
        return first;
    };
    auto what = word();
    bool turns_on = word() == "on";
    std::string connection(item);

    if (what == "tray:show" || what == "tray:connect") windows.runtime.spawn(focus_main_window(windows));
    if (what == "tray:hide") hide_main_window(windows);
    if (what == "tray:connect") ask("app:open-connect-window", nullptr);
    if (auto tab = what == "tray:disconnect" ? tabs.find(connection) : nullptr) {
        if (tab->of<TabLosses>().any()) {
            windows.runtime.spawn(focus_main_window(windows));
            emit_event(windows.events, "connection:on-disconnect-wanted", {{"connectionId", connection}});
        } else {
            ask("connection:disconnect", {{"connectionId", connection}});
        }
    }
    // The tray menu was built for the tab `connection`, but another tab may be active by now. Muting the
    // microphone works all the same. The microphone is opened only if `connection` is still the active tab.
    // Otherwise another server than the menu has named would hear the user.
    bool is_active = tabs.active.value_or("") == connection;
    if (what == "tray:mic" && !turns_on) set_input_muted(tabs, true);
    if (what == "tray:mic" && turns_on && is_active) open_microphone_again(tabs);
    if (what == "tray:speaker" && is_active) ask("voice:set-deafened", !turns_on);
    if (what == "tray:stop-sharing") ask("media:stop-sharing", nullptr);
    if (what == "tray:quit") windows.desktop.change_window("main", {.close = true});
}

void TrayControl::follow_panel(bool is_there) {
    if (is_there) {
        panel_gone.reset();
        if (std::exchange(windows.has_tray_icon, true)) return;
        log_info("[tray] notification-area icon active");
        if (std::exchange(shown_for_lost_icon, false)) hide_main_window(windows);
        return windows.tray_icon_came.notify();
    }
    if (!windows.has_tray_icon) return;
    if (!panel_gone) panel_gone = windows.runtime.now();
    if (windows.runtime.now() - *panel_gone < panel_patience) return;
    log_warning("[tray] the panel with the icon is gone");
    windows.has_tray_icon = false;
    if (main_window_visible) return;
    // The main window is hidden, and without a tray icon the user cannot open it. So show it now. When the
    // tray icon is back, the window is hidden again: some desktops remove tray icons only while the screen is
    // locked.
    shown_for_lost_icon = true;
    show_main_unasked(windows, false);
}

Task<> TrayControl::run_tray_refresh(std::string icon_png) {
    const QImage base = tray_base_image(icon_png);
    if (base.isNull()) {
        log_warning("[tray] no app icon, tray disabled");
        co_return Result<>();
    }
    std::optional<TrayState> shown;
    Tray tray;
    while (!quit.is_leaving()) {
        TrayState state = capture_tray_state();
        bool is_new = state != shown;
        if (is_new) {
            auto look = [](const TrayState& of) {
                return std::tuple(tray_icon_kind(of), of.talk_colour, of.shown.empty());
            };
            if (!shown || look(state) != look(*shown)) {
                auto icon = draw_tray_icon(base, tray_icon_kind(state), state.talk_colour);
                tray.icon_png = png_of(state.shown.empty() ? icon : with_red_dot(std::move(icon)));
            }
            tray.tooltip = build_tray_tooltip(state);
            tray.menu = build_tray_menu(state);
            shown = std::move(state);
        }
        follow_panel(co_await windows.desktop.set_tray("", tray));
        if (is_new) co_await windows.runtime.sleep_for(shortest_look);
        // The desktop does not tell when its panel comes or goes, so look again every few seconds.
        auto next_look = windows.runtime.now() + look_for_panel_every;
        while (capture_tray_state() == shown && co_await change.wait(next_look)) continue;
    }
    co_return Result<>();
}

void add_tray(Program& program) {
    auto& tray =
        program.keep<TrayControl>(program.router, program.tabs, program.windows, program.get<Quit>());
    program.windows.follow_trays([&tray](const TrayEvent& event) {
        if (event.tray.empty()) tray.follow_tray_event(event);
    });
    program.runtime.spawn(tray.run_tray_refresh(program.read_asset(std::string(program_icon)).value_or("")));
}

}  // namespace kq
