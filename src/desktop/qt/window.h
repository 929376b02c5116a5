#pragma once

#include <QDialog>
#include <QMenu>
#include <QPointer>
#include <QPushButton>
#include <QWebEngineProfile>
#include <QWebEngineView>

#include "desktop/qt/closing.h"
#include "desktop/qt/guarded_page.h"
#include "desktop/qt/page_bridge.h"
#include "desktop/qt/page_watch.h"
#include "desktop/qt/window_edges.h"

namespace kq {

// A top-level window that one page fills. Lives on the main thread and deletes itself when it is closed.
class Window : public QWebEngineView {
    Q_OBJECT
  public:
    // The window's events go to `report`; `destroyed` comes last and once.
    using Report = std::function<void(WindowEvent)>;
    Window(const PageWorld& world, QWebEngineProfile* profile, Report report);
    ~Window() override;

    // Turns a preloaded page into a window with a name. Before that the page has no name, and nobody hears of
    // it.
    void become(WindowOptions options);
    bool is_drawn() const { return has_drawn; }

    void connect_page(Runtime& runtime);  // gives the page the door of its world
    void load_page();
    void load_again();      // also if the page has died
    void wait_for_click();  // shows a button that loads the page again, because the page keeps dying
    void belong_to(Window* owner);
    void open();
    void open_when_drawn();  // so that the user never sees it empty

    void change(const WindowChange& change);
    // Shows a dialog for which the window's page waits. The window can still be closed, even if its page
    // always asks one more question.
    void ask(QDialog* dialog);
    void open_menu(QMenu& menu, QPoint place);
    void close_now() { closing.close_without_page(); }
    WindowState state() const;
    void run_script(const std::string& script, const std::string& origin, std::function<void(Json)> answer);
    std::chrono::nanoseconds work() const;  // processor time of the page's process so far
    const std::string& label() const { return wanted.label; }
    const PageWorld& world() const { return wanted.world; }
    bool is_closing() const { return closing.is_over(); }
    bool comes_back() const { return wanted.comes_back; }
    PageBridge* bridge() const { return page_bridge; }  // none in a world without a door

    GuardedPage* page() const { return static_cast<GuardedPage*>(QWebEngineView::page()); }

    void setVisible(bool visible) override;

  protected:
    bool event(QEvent* event) override;
    bool eventFilter(QObject* receiver, QEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;
    bool focusNextPrevChild(bool next) override;

  private:
    void name_page();
    void open_with_next_picture();
    void rehearse();
    void end_rehearsal();
    void place(const WindowChange& change);
    void colour_page();
    void stay_in_sight(int look, int more_looks);
    void take_last_picture();
    void come_back();
    void find_owner();
    void decline_focus();
    void tell(WindowEvent::Kind kind, const QString& text = {});
    QUrl address_of(std::string_view page) const;

    WindowOptions wanted;
    Report report;
    PageBridge* page_bridge = nullptr;
    PageWatch* page_watch = nullptr;
    QPointer<Window> owner;
    QPointer<QDialog> open_question;
    QColor background;
    bool knows_drag = false;  // the browser knows what is dragged over the window
    bool has_drawn = false;   // the page has drawn at least once
    bool has_been_shown = false;
    bool opens_when_drawn = false;
    bool is_put_away = false;  // the desktop may leave it out of sight when it asks for the focus
    bool is_called = false;    // it was asked to the front, and not sent away since
    int newest_look = 0;       // see `stay_in_sight`
    bool keep_on_close = false;
    bool page_closes = false, user_closes = false;  // who closes the window; neither = the program
    Closing closing{this};
    WindowEdges edges{this};
    QPointer<QPushButton> way_back;  // shown in the place of a page that has died
    bool page_fills_screen = false;  // because the page has asked for it
    bool opens_by_key = false;       // the user opens the next menu by a key
};

// Calls `show` so that the desktop shows the window with the icon of its world, not with that of the program.
void show_as(const PageWorld& world, QWidget& window, const std::function<void()>& show);

}  // namespace kq
