#pragma once

#include <QFileDialog>
#include <QTranslator>
#include <functional>
#include <map>
#include <string>

#include "desktop/desktop.h"
#include "desktop/qt/window.h"

namespace kq {

using OpenWindows = std::map<std::string, Window*>;  // windows by label

Window* find(const OpenWindows& windows, const std::string& label);

// Shows dialogs in front of windows. All functions except `wait_for_files` return at once. They call `answer`
// when the user has made a choice. If the user closes the dialog without a choice, `answer` may never be
// called. Main thread.
class Dialogs {
  public:
    explicit Dialogs(const OpenWindows& windows) : windows(windows) {}

    void show_message(const MessageDialog& wanted, std::function<void(std::string button)> answer);
    void take_back_messages(Window& window);
    void ask_for_text(const MessageDialog& wanted, const std::string& start,
                      std::function<void(std::string text)> answer);
    void choose_files(const FileDialog& wanted, std::function<void(QStringList paths)> answer);
    // The browser needs the chosen files as a return value, so this function waits for the user. Only the
    // dialog's window is blocked meanwhile.
    QStringList wait_for_files(const FileDialog& wanted);

    // Returns the colours for a dialog of this window, which are those of the window's page. If there is no
    // `owner` or it is hidden, like some windows of plugins, the dialog gets the main window's colours.
    QPalette colours_for(const Window* owner) const;

  private:
    void prepare(QDialog& dialog, const Window* owner) const;
    QFileDialog* file_dialog(const FileDialog& wanted);
    QString begin_at(const QString& wanted);
    QStringList chosen_in(QFileDialog& dialog, int result);
    void follow_language();

    const OpenWindows& windows;
    QTranslator qt_texts;
    std::string language;  // language of `qt_texts`
    QString last_folder;   // the folder of the last chosen file
};

}  // namespace kq
