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
    // What happens in it goes to `report`; `destroyed` comes last and once.
    using Report = std::function<void(WindowEvent)>;
    Window(const PageWorld& world, QWebEngineProfile* profile, Report report);
    ~Window() override;

    // Until then it is a page without a name, which nobody hears of.
    void become(WindowOptions options);
    bool is_drawn() const { return has_drawn; }

    void connect_page(Runtime& runtime);  // gives it the door of its world
    void load_page();
    void load_again();      // also a page that is gone
    void wait_for_click();  // to load it again: it does not come back for long
    void belong_to(Window* owner);
    void open();
    void open_when_drawn();  // so that nobody sees it empty

    void change(const WindowChange& change);
    // Its page waits for the answer by itself. The window can be closed all the same, also if there is always
    // one more question.
    void ask(QDialog* dialog);
    void open_menu(QMenu& menu, QPoint place);
    void close_now() { closing.close_without_page(); }
    WindowState state() const;
    void run_script(const std::string& script, const std::string& origin, std::function<void(Json)> answer);
    std::chrono::nanoseconds work() const;  // of the page's process, so far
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
    bool knows_drag = false;  // the browser has heard what is dragged over it
    bool has_drawn = false;   // its page, at least once
    bool has_been_shown = false;
    bool opens_when_drawn = false;
    bool is_put_away = false;  // the desktop may leave it there when asked for it
    bool is_called = false;    // to the front, and not sent away since
    int newest_look = 0;       // see `stay_in_sight`
    bool keep_on_close = false;
    bool page_closes = false, user_closes = false;  // who has ended it; neither = the program
    Closing closing{this};
    WindowEdges edges{this};
    QPointer<QPushButton> way_back;  // in the place of a page that is gone
    bool page_fills_screen = false;  // by its own wish
    bool opens_by_key = false;       // the next menu
};

// Shows something that belongs to this world, under the name that the world has on the desktop.
void show_as(const PageWorld& world, QWidget& window, const std::function<void()>& show);

}  // namespace kq
