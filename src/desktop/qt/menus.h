#pragma once

#include <QMenu>
#include <QPixmap>
#include <functional>

#include "desktop/desktop.h"

class QWebEngineContextMenuRequest;
class QWebEnginePage;

namespace kq {

// Sets the writing direction of the current language for the whole application: everything that draws text
// asks the application for it, not the menu or the dialog.
void follow_writing_direction();

QPixmap picture(const std::string& png);

// Makes a menu look like the menus that pages draw.
void dress_menu(QMenu& menu, const QPalette& colours);

// A menu that looks like those that the window's page draws; it deletes itself when it has closed.
QMenu* make_menu(QWidget* window);

void fill_menu(QMenu& menu, const std::vector<MenuItem>& items,
               const std::function<void(std::string)>& chosen);

// The menu for a right-click on text or on a link in our pages. It is empty where there is neither.
struct LinkChoices {
    std::function<void(QString address)> open, preview;
};
void fill_text_menu(QMenu& menu, QWebEnginePage* page, const QWebEngineContextMenuRequest& clicked,
                    const LinkChoices& link);

}  // namespace kq
