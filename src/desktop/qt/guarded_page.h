#pragma once

#include <QWebEnginePage>
#include <functional>

#include "desktop/desktop.h"

class QWebEngineNewWindowRequest;

namespace kq {

// Whether pages of this world may load something from this address, for any purpose.
bool may_fetch(const PageWorld& world, const QUrl& address, const QUrl& asker);

// The page of a window, which goes no further than its world allows: it decides each navigation, permission,
// dialog and new window that the page or one of its frames asks for. What leads out of the world is not
// followed, but given to `open_link`.
class GuardedPage : public QWebEnginePage {
    Q_OBJECT
  public:
    // `window` is read anew at each decision, as a page may be there before its window has a name.
    GuardedPage(QWebEngineProfile* profile, const WindowOptions& window, QObject* parent);

    // Each function carries out one kind of request. While it is not set, such requests are refused.
    std::function<void(QWebEngineNewWindowRequest&)> open_popout;
    std::function<QStringList(const FileDialog&)> choose_files;  // waits for the user
    std::function<void(const QString& address)> open_link;

  Q_SIGNALS:
    void fills_screen(bool on);
    void holds_up_program();

  protected:
    bool acceptNavigationRequest(const QUrl& address, NavigationType, bool is_main_frame) override;
    // The browser's own dialogs for scripts are off, because nothing else in the program works while one is
    // open. Pages that need them get others, see `PageWorld::script`.
    void javaScriptAlert(const QUrl&, const QString&) override {}
    bool javaScriptConfirm(const QUrl&, const QString&) override { return false; }
    bool javaScriptPrompt(const QUrl& origin, const QString& question, const QString&,
                          QString* answer) override;
    QStringList chooseFiles(FileSelectionMode mode, const QStringList&, const QStringList& types) override;
    void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel level, const QString& message, int line,
                                  const QString& source) override;

  private:
    void set_grants();
    void answer_permissions();
    void limit_others();
    void keep_quiet_when_left();
    void open_new_window(QWebEngineNewWindowRequest& request);
    void weigh(const QUrl& address);
    bool is_endless(const QString& address) const;
    void leave_by(const QString& address);
    const PageWorld& world() const { return window.world; }

    const WindowOptions& window;
    qsizetype weight = 0;  // length of all addresses in this minute
    int lines = 0;         // written to the log in this minute
    int links = 0;
};

}  // namespace kq
