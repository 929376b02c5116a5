#include "desktop/qt/menus.h"

#include <QClipboard>
#include <QElapsedTimer>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QPainterPath>
#include <QWebEngineContextMenuRequest>
#include <QWebEnginePage>

#include "base/translations.h"
#include "base/web_address.h"
#include "desktop/qt/conversions.h"

namespace kq {
namespace {

// Draws menus like those of our pages. In the system's own style, the edge of a menu is invisible on a dark
// window.
QString menu_style(const QPalette& colours) {
    QColor text = colours.color(QPalette::Text);
    return QString(
               "QMenu { background: %1; border: 1px solid %2; border-radius: 8px; padding: 4px }"
               "QMenu::item { padding: 5px 22px 5px 26px; border-radius: 5px }"
               "QMenu[icons=true]::item { padding-left: 10px }"
               "QMenu::icon { left: 8px }"
               "QMenu::item:selected:enabled { background: %3; color: %4 }"
               "QMenu::item:disabled { color: %5 }"
               "QMenu::separator { background: %2; height: 1px; margin: 4px 6px }")
        .arg(colours.color(QPalette::Window).name(),
             QString("rgba(%1, %2, %3, 15%)").arg(text.red()).arg(text.green()).arg(text.blue()),
             colours.color(QPalette::Highlight).name(), colours.color(QPalette::HighlightedText).name(),
             colours.color(QPalette::Disabled, QPalette::Text).name());
}

// A menu with round corners, like the menus of our pages. The corners are cut off and not transparent,
// because without a compositor they would be black.
class RoundMenu : public QMenu {
  public:
    using QMenu::QMenu;

  protected:
    void showEvent(QShowEvent* event) override {
        QMenu::showEvent(event);
        if (!qobject_cast<QMenu*>(parentWidget())) shown_.start();
        pointer_when_shown_ = QCursor::pos();
    }

    // The menu opens below the pointer while the user still holds the right button. If the pointer moves a
    // little before they release it, that must not choose an entry. If it moves further, they have aimed.
    void mouseReleaseEvent(QMouseEvent* event) override {
        constexpr int most_slip = 20;  // pixels
        const QPoint moved = event->globalPosition().toPoint() - pointer_when_shown_;
        bool is_same_click =
            shown_.isValid() && time_open_at(*event) < 500 && moved.manhattanLength() < most_slip;
        if (event->button() != Qt::RightButton || !is_same_click) QMenu::mouseReleaseEvent(event);
    }

    void resizeEvent(QResizeEvent* event) override {
        QMenu::resizeEvent(event);
        QPainterPath shape;
        shape.addRoundedRect(rect(), 8, 8);
        setMask(QRegion(shape.toFillPolygon().toPolygon()));
    }

    // If the user types a letter, the menu selects the next entry that begins with it. Qt's own menus only
    // support underlined letters.
    void keyPressEvent(QKeyEvent* event) override {
        auto is_meant = [typed = event->text()](QAction* line) {
            return !typed.isEmpty() && line->isEnabled() &&
                   line->text().startsWith(typed, Qt::CaseInsensitive);
        };
        if (std::ranges::none_of(actions(), is_meant)) return QMenu::keyPressEvent(event);
        QKeyEvent down(QEvent::KeyPress, Qt::Key_Down, Qt::NoModifier);
        // Presses the Down key until an entry is selected that begins with the typed letter. In some styles,
        // this key does not go from the last entry to the first. So the loop ends after as many steps as the
        // menu has entries.
        for (auto left = actions().size(); left > 0; --left) {
            QMenu::keyPressEvent(&down);
            if (is_meant(activeAction())) return;
        }
    }

  private:
    // For how many milliseconds the menu had been open when the user did this. A busy program learns of it
    // late. The desktop's clock has 32 bits, and on some desktops it is another one than ours.
    qint64 time_open_at(const QMouseEvent& event) const {
        constexpr quint32 longest_delay = 60'000;  // milliseconds
        const qint64 now = shown_.elapsed();
        const auto delay = quint32(shown_.msecsSinceReference() + now - qint64(event.timestamp()));
        return delay < longest_delay ? now - delay : now;
    }

    // The time since the menu has opened. `mouseReleaseEvent` uses it to ignore the end of the right click
    // that has opened the menu. It is not measured for submenus: the user has moved the pointer to them on
    // purpose.
    QElapsedTimer shown_;
    QPoint pointer_when_shown_;
};

}  // namespace

void follow_writing_direction() {
    QGuiApplication::setLayoutDirection(is_right_to_left() ? Qt::RightToLeft : Qt::LeftToRight);
}

void dress_menu(QMenu& menu, const QPalette& colours) {
    menu.setStyleSheet(menu_style(colours));
    menu.setPalette(colours);
}

QPixmap picture(const std::string& png) {
    QPixmap image;
    image.loadFromData(reinterpret_cast<const uchar*>(png.data()), static_cast<uint>(png.size()));
    return image;
}

QMenu* make_menu(QWidget* window) {
    auto* menu = new RoundMenu(window);
    dress_menu(*menu, window->palette());
    // Deletes the menu after it has closed. A menu first hides, and then reports the chosen entry.
    // `deleteLater` deletes it only after this report. If the user has chosen nothing, there is no report,
    // but the code that waits for the choice notices that the menu was deleted.
    QObject::connect(menu, &QMenu::aboutToHide, menu, &QObject::deleteLater);
    return menu;
}

void fill_menu(QMenu& menu, const std::vector<MenuItem>& items,
               const std::function<void(std::string)>& chosen) {
    follow_writing_direction();
    menu.setProperty("icons", std::ranges::any_of(items, [](auto& item) { return !item.icon_png.empty(); }));
    for (const MenuItem& item : items) {
        if (item.separator) {
            menu.addSeparator();
            continue;
        }
        QString label = text(item.label).replace('&', "&&");
        // Qt shows an icon instead of the check mark. So an entry with both gets its check mark at the right
        // edge, where other menus show shortcuts.
        if (!item.icon_png.empty() && item.checked.value_or(false)) label += "\t✓";
        QAction* action;
        if (item.submenu.empty()) {
            action = menu.addAction(label);
            QObject::connect(action, &QAction::triggered, [chosen, id = item.id] { chosen(id); });
        } else {
            auto* submenu = new RoundMenu(&menu);
            submenu->setTitle(label);
            submenu->setPalette(menu.palette());
            fill_menu(*submenu, item.submenu, chosen);
            action = menu.addMenu(submenu);
        }
        action->setEnabled(item.enabled);
        action->setCheckable(item.checked.has_value());
        action->setChecked(item.checked.value_or(false));
        if (!item.icon_png.empty()) action->setIcon(picture(item.icon_png));
    }
}

void fill_text_menu(QMenu& menu, QWebEnginePage* page, const QWebEngineContextMenuRequest& clicked,
                    const LinkChoices& link) {
    follow_writing_direction();
    auto add = [&](const char* label, auto action) {
        return menu.addAction(text(lookup_translation(label)), std::move(action));
    };
    QUrl address = clicked.linkUrl();
    bool is_web_page = is_web_address(address);
    if (is_web_page || address.scheme() == "mailto") {
        add("textMenu.openLink", [link, name = address.toString(QUrl::FullyEncoded)] { link.open(name); });
        if (is_web_page)
            add("textMenu.previewLink",
                [link, name = address.toString(QUrl::FullyEncoded)] { link.preview(name); });
        add("textMenu.copyLink", [address] {
            QGuiApplication::clipboard()->setText(address.toString(
                address.scheme() == "mailto" ? QUrl::RemoveScheme | QUrl::RemoveQuery : QUrl::FullyEncoded));
        });
        menu.addSeparator();
    }

    using Flags = QWebEngineContextMenuRequest;
    auto edit = [&](const char* label, QWebEnginePage::WebAction action, Flags::EditFlag possible) {
        add(label, [page, action] {
            page->triggerAction(action);
        })->setEnabled(clicked.editFlags().testFlag(possible));
    };
    if (clicked.isContentEditable()) edit("textMenu.cut", QWebEnginePage::Cut, Flags::CanCut);
    if (clicked.isContentEditable() || !clicked.selectedText().isEmpty())
        edit("textMenu.copy", QWebEnginePage::Copy, Flags::CanCopy);
    if (clicked.isContentEditable()) {
        edit("textMenu.paste", QWebEnginePage::Paste, Flags::CanPaste);
        menu.addSeparator();
        edit("textMenu.selectAll", QWebEnginePage::SelectAll, Flags::CanSelectAll);
    }
}

}  // namespace kq
