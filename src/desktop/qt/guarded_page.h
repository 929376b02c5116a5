#pragma once

#include <QWebEnginePage>
#include <functional>

#include "desktop/desktop.h"

class QWebEngineNewWindowRequest;

namespace kq {

// Whether a page with the rights of `world` may load the URL `address`, as a page or as a part of one, like a
// frame or a picture. `asker` is the URL of the page or frame that requests it.
bool may_fetch(const PageWorld& world, const QUrl& address, const QUrl& asker);

// The web page in a window. This class checks each navigation, permission, dialog and new window that the
// page or its frames request. The page's `PageWorld` describes what is allowed. If the page may not load a
// link itself, the link is passed to `open_link`.
class GuardedPage : public QWebEnginePage {
    Q_OBJECT
  public:
    // `window` has the options of the page's window. The page keeps a reference to them, not a copy, because
    // they may change later: a preloaded page does not know yet for which window it will be used.
    GuardedPage(QWebEngineProfile* profile, const WindowOptions& window, QObject* parent);

    // Each function handles one kind of request. If a function is not set, the page refuses such requests.
    std::function<void(QWebEngineNewWindowRequest&)> open_popout;
    // shows a file dialog, and returns after the user has closed it
    std::function<QStringList(const FileDialog&)> choose_files;
    std::function<void(const QString& address)> open_link;

  Q_SIGNALS:
    void fills_screen(bool on);
    void holds_up_program();

  protected:
    bool acceptNavigationRequest(const QUrl& address, NavigationType, bool is_main_frame) override;
    // The browser's own dialogs for scripts are off, since an open one would block the whole program. Pages
    // that need such dialogs get replacements, see `PageWorld::script`.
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
    void count_address(const QUrl& address);
    bool is_endless(const QString& address) const;
    void leave_by(const QString& address);
    const PageWorld& world() const { return window.world; }

    const WindowOptions& window;
    qsizetype weight = 0;  // length of all URLs that the page has loaded in the current minute
    int lines = 0;         // lines that the page has written to the log in the current minute
    int links = 0;
};

}  // namespace kq
