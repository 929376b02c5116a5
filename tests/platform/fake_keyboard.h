/*
 * Keeps the held keys in memory and passes the watched ones to the callback on each press,
 * release, change of hanging or new watch, before the call returns. Requests for shortcuts are
 * only stored, so that a test can inspect and answer them.
 */
#pragma once

#include "platform/keyboard.h"

namespace kq {

// A fake keyboard, whose keys a test presses.
class FakeKeyboard : public Keyboard {
  public:
    void watch(std::set<KeyCode> keys, std::function<void(PressedKeys)> changed_) override {
        watched = std::move(keys);
        changed = std::move(changed_);
        report();
    }
    void press(KeyCode key) {
        // Keys that nobody watches are remembered too, so a later watch that includes them reports
        // them at once.
        down.insert(key);
        report();
    }
    void release(KeyCode key) {
        down.erase(key);
        report();
    }

    bool sees_all_keys() const override { return sees_all; }
    void watch_shortcuts(std::vector<Shortcut> wanted,
                         std::function<void(std::optional<DesktopShortcuts>)> tell) override {
        shortcuts = std::move(wanted);
        tell_shortcuts = std::move(tell);
    }

    bool sees_all = true;
    std::set<KeyCode> watched;
    std::vector<Shortcut> shortcuts;
    std::function<void(std::optional<DesktopShortcuts>)> tell_shortcuts;
    // Setting this sends nothing by itself; the next report carries it.
    bool own_window_in_front = false;
    void hang(bool hangs) {
        screen_hangs = hangs;
        report();
    }

  private:
    void report() {
        PressedKeys pressed{.own_window_in_front = own_window_in_front, .screen_hangs = screen_hangs};
        for (auto key : down)
            if (watched.contains(key)) pressed.keys.insert(key);
        if (changed) changed(std::move(pressed));
    }
    std::set<KeyCode> down;
    bool screen_hangs = false;
    std::function<void(PressedKeys)> changed;
};

}  // namespace kq
