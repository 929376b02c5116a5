#pragma once

#include <QMenu>
#include <QSystemTrayIcon>
#include <functional>
#include <memory>
#include <optional>

#include "desktop/desktop.h"

namespace kq {

// An icon in the desktop's panel. There are two protocols, and the icon uses the one that the panel supports.
// Main thread.
class TrayIcon {
  public:
    // `colours` returns the menu's colours. It is called each time the menu opens.
    TrayIcon(std::function<void(TrayEvent)> tell, std::function<QPalette()> colours)
        : tell(std::move(tell)), colours(std::move(colours)) {}

    // Calls `answer` with true if the panel shows the icon. If the panel has removed the icon while the
    // screen is locked, `answer` also gets true, because the icon will come back.
    void show(Tray wanted, std::function<void(bool)> answer);
    // Shows a notification if the desktop has no notification service. Returns false if the panel cannot show
    // one, either.
    bool show_message(const QString& title, const QString& text, std::function<void()> clicked);

  private:
    enum class Protocol { status_notifier, embedding };
    struct Parts {
        QMenu menu;
        QSystemTrayIcon icon;
        Tray shown;
        std::function<void()> message_clicked;
    };
    void find_panel(std::function<void(std::optional<Protocol>)> answer);
    void make_parts();
    void update(const Tray& wanted);
    void fill();

    std::function<void(TrayEvent)> tell;
    std::function<QPalette()> colours;
    std::unique_ptr<Parts> parts;
    // the tray protocol that Qt uses; Qt cannot change it later
    inline static std::optional<Protocol> spoken;
    // Callbacks keep a weak pointer to this object. If the pointer has expired, the icon was deleted
    // meanwhile.
    std::shared_ptr<char> wish = std::make_shared<char>();
};

}  // namespace kq
