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

    // `answer` is called with true if there is a panel that shows the icon.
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
    inline static std::optional<Protocol> spoken;  // Qt cannot change the protocol later
    // callbacks have a weak pointer to this, and so notice that the icon was deleted
    std::shared_ptr<char> wish = std::make_shared<char>();
};

}  // namespace kq
