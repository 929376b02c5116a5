#pragma once

#include <QMenu>
#include <QPixmap>
#include <functional>

#include "desktop/desktop.h"

class QWebEngineContextMenuRequest;
class QWebEnginePage;

namespace kq {

// Sets the writing direction of the current language for the whole application. Qt uses it wherever it draws
// text, and ignores the direction of a single menu or dialog.
void follow_writing_direction();

QPixmap picture(const std::string& png);

// Makes a menu look like the menus that pages draw.
void dress_menu(QMenu& menu, const QPalette& colours);

// Creates a menu that looks like those of the window's page. It deletes itself after it has closed.
QMenu* make_menu(QWidget* window);

void fill_menu(QMenu& menu, const std::vector<MenuItem>& items,
               const std::function<void(std::string)>& chosen);

// Creates the menu for a right click on text or a link in our pages. The menu is empty if the user has
// clicked something else.
struct LinkChoices {
    std::function<void(QString address)> open, preview;
};
void fill_text_menu(QMenu& menu, QWebEnginePage* page, const QWebEngineContextMenuRequest& clicked,
                    const LinkChoices& link);

}  // namespace kq
