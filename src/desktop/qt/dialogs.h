#pragma once

#include <QFileDialog>
#include <QTranslator>
#include <functional>
#include <map>
#include <string>

#include "desktop/desktop.h"
#include "desktop/qt/window.h"

namespace kq {

using OpenWindows = std::map<std::string, Window*>;  // by label

Window* find(const OpenWindows& windows, const std::string& label);

// Dialogs in front of the windows that ask the user something. All functions except `wait_for_files` return
// at once and call `answer` later, at most once: not at all when the dialog is closed without a choice. Main
// thread.
class Dialogs {
  public:
    explicit Dialogs(const OpenWindows& windows) : windows(windows) {}

    void show_message(const MessageDialog& wanted, std::function<void(std::string button)> answer);
    void take_back_messages(Window& window);
    void ask_for_text(const MessageDialog& wanted, const std::string& start,
                      std::function<void(std::string text)> answer);
    void choose_files(const FileDialog& wanted, std::function<void(QStringList paths)> answer);
    // For the browser, which needs the answer as a return value. Only the window of the dialog waits for it.
    QStringList wait_for_files(const FileDialog& wanted);

    // The colours for a dialog of this window: those of its page, or of the main window if there is no
    // `owner` or if it is hidden, as a plugin's may be.
    QPalette colours_for(const Window* owner) const;

  private:
    void prepare(QDialog& dialog, const Window* owner) const;
    QFileDialog* file_dialog(const FileDialog& wanted);
    QString begin_at(const QString& wanted);
    QStringList chosen_in(QFileDialog& dialog, int result);
    void follow_language();

    const OpenWindows& windows;
    QTranslator qt_texts;
    std::string language;  // of `qt_texts`
    QString last_folder;   // in which the user has chosen a file
};

}  // namespace kq
