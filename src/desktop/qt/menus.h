#pragma once

#include <QMenu>
#include <QPixmap>
#include <functional>

#include "desktop/desktop.h"

class QWebEngineContextMenuRequest;
class QWebEnginePage;

namespace kq {

// That of the language. Whatever draws text asks the application for it, not the menu or the dialog.
void follow_writing_direction();

QPixmap picture(const std::string& png);

// Like the menus that pages draw.
void dress_menu(QMenu& menu, const QPalette& colours);

// A menu that looks like those that the window's page draws; it deletes itself when it has closed.
QMenu* make_menu(QWidget* window);

void fill_menu(QMenu& menu, const std::vector<MenuItem>& items,
               const std::function<void(std::string)>& chosen);

// What a right-click on text or a link of our pages offers; an empty menu where there is neither.
struct LinkChoices {
    std::function<void(QString address)> open, preview;
};
void fill_text_menu(QMenu& menu, QWebEnginePage* page, const QWebEngineContextMenuRequest& clicked,
                    const LinkChoices& link);

}  // namespace kq
