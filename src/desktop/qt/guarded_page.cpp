#include "desktop/qt/guarded_page.h"

#include <fmt/format.h>
#include <sys/resource.h>

#include <QMimeDatabase>
#include <QTimer>
#include <QWebEngineFullScreenRequest>
#include <QWebEngineLoadingInfo>
#include <QWebEngineNewWindowRequest>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>
#include <QWebEngineSettings>

#include "base/log.h"
#include "base/translations.h"
#include "base/web_address.h"
#include "desktop/qt/conversions.h"
#include "desktop/qt/page_bridge.h"
#include "desktop/qt/schemes.h"

namespace kq {
namespace {

constexpr qsizetype longest_address = 65'536;
// The limit for the total length of all URLs that a page loads in one minute, in bytes. Our own pages have no
// limit.
constexpr qsizetype most_weight = 3 << 20;
constexpr rlim_t most_memory = rlim_t(2) << 30;
constexpr int most_lines = 600;  // lines in the log per minute; our own pages have no limit
constexpr qsizetype longest_line = 4000;
// the browser's error code if a page was not allowed to load something from the user's own network
constexpr int local_network_refused = -385;
// Rate limit per minute for links that an outside page may not open itself and passes to the program. Our own
// pages have no limit.
constexpr int most_links = 60;

#if QT_VERSION < QT_VERSION_CHECK(6, 8, 0)
bool may(const PageGrants& grants, QWebEnginePage::Feature feature) {
    if (feature == QWebEnginePage::Notifications) return grants.notices;
    return feature == QWebEnginePage::MediaVideoCapture && grants.camera;
}
#else
bool may(const PageGrants& grants, QWebEnginePermission::PermissionType type) {
    using enum QWebEnginePermission::PermissionType;
    if (type == Notifications) return grants.notices;
    if (type == ClipboardReadWrite) return grants.clipboard;
    return type == MediaVideoCapture && grants.camera;
}
#endif

#if QT_VERSION < QT_VERSION_CHECK(6, 7, 0)
using EncodedAddress = const QByteArray&;
#else
using EncodedAddress = QByteArrayView;
#endif

}  // namespace

bool may_fetch(const PageWorld& world, const QUrl& address, const QUrl& asker) {
    if (!world.may_fetch) return true;
    auto until_path = [](const QUrl& each) {  // removes the path, which may be extremely long
        constexpr auto rest = QUrl::RemovePath | QUrl::RemoveQuery | QUrl::RemoveFragment;
        return each.toString(rest | QUrl::FullyEncoded).toStdString();
    };
    return world.may_fetch(until_path(address), until_path(asker));
}

GuardedPage::GuardedPage(QWebEngineProfile* profile, const WindowOptions& window, QObject* parent)
    : QWebEnginePage(profile, parent), window(window) {
    set_grants();
    answer_permissions();
    connect(this, &QWebEnginePage::newWindowRequested, this, &GuardedPage::open_new_window);
    connect(this, &QWebEnginePage::fullScreenRequested, this, [this](QWebEngineFullScreenRequest request) {
        if (!world().grants.full_screen) return request.reject();
        request.accept();
        Q_EMIT fills_screen(request.toggleOn());
    });
    if (!is_ours(world())) limit_others();
}

void GuardedPage::set_grants() {
    auto& allowed = *settings();
    // Outside pages may open windows without a click. Our pages may not, because they can contain frames from
    // other sites.
    allowed.setAttribute(QWebEngineSettings::JavascriptCanOpenWindows, !is_ours(world()));
    // Allows all unknown URL schemes here, because `acceptNavigationRequest` decides about them.
    allowed.setUnknownUrlSchemePolicy(QWebEngineSettings::AllowAllUnknownUrlSchemes);
    const PageGrants& grants = world().grants;
    allowed.setAttribute(QWebEngineSettings::FullScreenSupportEnabled, grants.full_screen);
    allowed.setAttribute(QWebEngineSettings::PlaybackRequiresUserGesture, !grants.sound);
    allowed.setAttribute(QWebEngineSettings::JavascriptCanAccessClipboard, grants.clipboard);
    allowed.setAttribute(QWebEngineSettings::ScreenCaptureEnabled, false);
    // WebRTC may only use public network addresses. Otherwise servers would learn all addresses of this
    // computer as soon as the user has shared their camera.
    allowed.setAttribute(QWebEngineSettings::WebRTCPublicInterfacesOnly, true);
}

void GuardedPage::answer_permissions() {
#if QT_VERSION < QT_VERSION_CHECK(6, 8, 0)
    connect(
        this, &QWebEnginePage::featurePermissionRequested, this, [this](const QUrl& origin, Feature feature) {
            bool allowed = is_from(origin, world().origin) && may(world().grants, feature);
            setFeaturePermission(origin, feature, allowed ? PermissionGrantedByUser : PermissionDeniedByUser);
        });
#else
    connect(this, &QWebEnginePage::permissionRequested, this, [this](QWebEnginePermission permission) {
        bool allowed =
            is_from(permission.origin(), world().origin) && may(world().grants, permission.permissionType());
        allowed ? permission.grant() : permission.deny();
    });
#endif
}

void GuardedPage::limit_others() {
    // Limits the memory of the page's process. A page that needs more crashes before the computer has to
    // swap.
    connect(this, &QWebEnginePage::loadProgress, this, [this] {
        const rlimit memory{most_memory, most_memory};
        if (auto process = renderProcessPid()) ::prlimit(pid_t(process), RLIMIT_DATA, &memory, nullptr);
    });
    keep_quiet_when_left();
    // Outside pages cannot reach the user's own network, and Qt 6.8 also refuses links to it. But the user
    // may follow such a link. So the program loads the URL as a new page, without any data from the old page.
    connect(
        this, &QWebEnginePage::loadingChanged, this,
        [this](const QWebEngineLoadingInfo& loading) {
            if (loading.errorCode() == local_network_refused) load(loading.url());
        },
        Qt::QueuedConnection);
    if (!world().script.empty()) {
        QWebEngineScript script;
        script.setInjectionPoint(QWebEngineScript::DocumentCreation);
        script.setWorldId(QWebEngineScript::MainWorld);
        script.setSourceCode(text(world().script));
        scripts().insert(script);
    }
    connect(this, &QWebEnginePage::urlChanged, this, &GuardedPage::count_address);
    auto* minute = new QTimer(this);
    minute->callOnTimeout([this] { weight = lines = links = 0; });
    minute->start(std::chrono::minutes(1));
}

// Stops the page's "beforeunload" handlers. Such a handler can make the browser ask whether the user really
// wants to leave, and all pages would hang until the user answers.
void GuardedPage::keep_quiet_when_left() {
    QWebEngineScript script;
    script.setInjectionPoint(QWebEngineScript::DocumentCreation);
    script.setRunsOnSubFrames(true);
    script.setSourceCode("addEventListener('beforeunload', event => event.stopImmediatePropagation(), true)");
    scripts().insert(script);
}

bool GuardedPage::acceptNavigationRequest(const QUrl& address, NavigationType, bool is_main_frame) {
    if (!is_ours(world())) count_address(address);
    // The window only loads URLs with these schemes. For any other scheme, like "mailto", the system would
    // start another program, even if a hidden frame requests the URL.
    static const QStringList shown_here{"http", "https", "about", "data", "blob"};
    bool is_page = shown_here.contains(address.scheme()) || is_from(address, own_origin);
    // Check the URLs of frames here, too. `RequestGuard` also checks them, but it learns of a redirect only
    // when the browser already follows it.
    if (!is_main_frame) return is_page && may_fetch(world(), address, url());
    if (address == QUrl("about:blank")) return true;
    auto name = address.toString(QUrl::FullyEncoded);
    if (is_endless(name)) return false;
    bool may_load =
        world().may_load ? world().may_load(name.toStdString()) : is_from(address, world().origin);
    if (may_load && is_page) return true;
    leave_by(name);
    return false;
}

void GuardedPage::open_new_window(QWebEngineNewWindowRequest& request) {
    // In our own pages, only real clicks may open a new window. Otherwise a frame from another site could
    // open one by simulating a click with a pressed key.
    if (is_ours(world()) && !request.isUserInitiated()) return;
    QUrl address = request.requestedUrl();
    if (open_popout && address == QUrl(popout_address()))
        open_popout(request);
    else
        leave_by(address.toString(QUrl::FullyEncoded));
}

void GuardedPage::leave_by(const QString& address) {
    if (!open_link || is_endless(address)) return;
    if (is_ours(world()) || ++links <= most_links) open_link(address);
}

// Adds up the length of all URLs that a page and its frames load within a minute, and reports the page if the
// sum is too high. The browser needs seconds to parse a URL of some megabytes. So a page that loads many such
// URLs would block the whole program.
void GuardedPage::count_address(const QUrl& address) {
    weight += address.toEncoded().size();
    if (weight > most_weight) Q_EMIT holds_up_program();
}

bool GuardedPage::is_endless(const QString& address) const {
    return !is_ours(world()) && address.size() > longest_address;
}

bool GuardedPage::javaScriptPrompt(const QUrl& origin, const QString& question, const QString&,
                                   QString* answer) {
    if (!world().answer_prompt || !is_from(origin, world().origin)) return false;
    *answer = text(world().answer_prompt(question.toStdString()));
    return true;
}

QStringList GuardedPage::chooseFiles(FileSelectionMode mode, const QStringList&, const QStringList& types) {
    FileDialog dialog{
        .kind = mode == FileSelectOpenMultiple ? FileDialog::Kind::open_several : FileDialog::Kind::open,
        .window = window.label};
    if (!world().file_dialog_title.empty() && (mode == FileSelectOpen || mode == FileSelectOpenMultiple)) {
        dialog.title = world().file_dialog_title;
    } else if (world().grants.pictures) {
        FileFilter pictures{.name = lookup_translation("pictures.kind")};
        for (const QString& type : types)
            for (const QString& ending : QMimeDatabase().mimeTypeForName(type).suffixes())
                pictures.extensions.push_back(ending.toStdString());
        dialog.title = lookup_translation("picture.add");
        dialog.filters = {pictures};
    } else {
        return {};
    }
    // Call a copy of `choose_files`, because the call only returns when the dialog has closed. If the user
    // closes the window before that, this page is deleted, together with its own `choose_files`.
    auto wait_for_files = choose_files;
    return wait_for_files ? wait_for_files(dialog) : QStringList();
}

void GuardedPage::javaScriptConsoleMessage(JavaScriptConsoleMessageLevel level, const QString& message,
                                           int line, const QString& source) {
    const bool ours = is_ours(world());
    if (!ours && ((!world().logs && !world().hears_console) || ++lines > most_lines)) return;
    if (world().hears_console)
        return world().hears_console(message.left(longest_line).toStdString(), source.toStdString());
    auto record =
        fmt::format("[{}] {} ({}:{})", ours ? window.label : world().name,
                    message.left(longest_line).toStdString(), source.left(longest_line).toStdString(), line);
    auto usual = ours ? LogLevel::debug : LogLevel::info;
    log_record({level == ErrorMessageLevel ? LogLevel::warning : usual, "talvori_kq::page", record});
}

}  // namespace kq

// Refuses URLs with a very long host name, because a long name with accents would block all windows for
// minutes. This function replaces the one in Qt, because functions of the program take precedence over those
// of its libraries. The browser calls it for each URL in a page, like that of a picture or of a link under
// the mouse, before any other check.
QUrl QUrl::fromEncoded(kq::EncodedAddress address, ParsingMode mode) {
    if (kq::has_endless_host({address.data(), std::size_t(address.size())})) return {};
    return QUrl(QString::fromUtf8(address), mode);
}
