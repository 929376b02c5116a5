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
// The bytes that all addresses of a page may have together in a minute. Our own pages have no limit.
constexpr qsizetype most_weight = 3 << 20;
constexpr rlim_t most_memory = rlim_t(2) << 30;
constexpr int most_lines = 600;  // of the log in a minute; no limit for our pages
constexpr qsizetype longest_line = 4000;
constexpr int kept_from_home = -385;  // the browser's error for a page in the user's own network
// Rate limit: links that lead out of a page's world, in a minute. Our own pages have no limit.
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
    auto until_path = [](const QUrl& each) {  // the path may be endless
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
    // Pages of others may open windows without a click. Our pages may not, because their frames may be from
    // elsewhere.
    allowed.setAttribute(QWebEngineSettings::JavascriptCanOpenWindows, !is_ours(world()));
    // Allows all unknown URL schemes here, because `acceptNavigationRequest` decides about them.
    allowed.setUnknownUrlSchemePolicy(QWebEngineSettings::AllowAllUnknownUrlSchemes);
    const PageGrants& grants = world().grants;
    allowed.setAttribute(QWebEngineSettings::FullScreenSupportEnabled, grants.full_screen);
    allowed.setAttribute(QWebEngineSettings::PlaybackRequiresUserGesture, !grants.sound);
    allowed.setAttribute(QWebEngineSettings::JavascriptCanAccessClipboard, grants.clipboard);
    allowed.setAttribute(QWebEngineSettings::ScreenCaptureEnabled, false);
    // Limits WebRTC to public network addresses. Otherwise servers would learn all addresses of this computer
    // once the user has shown their camera.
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
    // A page that takes memory without end dies before the computer has to swap.
    connect(this, &QWebEnginePage::loadProgress, this, [this] {
        const rlimit memory{most_memory, most_memory};
        if (auto process = renderProcessPid()) ::prlimit(pid_t(process), RLIMIT_DATA, &memory, nullptr);
    });
    keep_quiet_when_left();
    // Pages of others cannot reach the user's own network, and Qt 6.8 also refuses the links that lead there.
    // But the user may follow such links: the program loads the address anew, and nothing that the page has
    // written goes along.
    connect(
        this, &QWebEnginePage::loadingChanged, this,
        [this](const QWebEngineLoadingInfo& loading) {
            if (loading.errorCode() == kept_from_home) load(loading.url());
        },
        Qt::QueuedConnection);
    if (!world().script.empty()) {
        QWebEngineScript script;
        script.setInjectionPoint(QWebEngineScript::DocumentCreation);
        script.setWorldId(QWebEngineScript::MainWorld);
        script.setSourceCode(text(world().script));
        scripts().insert(script);
    }
    connect(this, &QWebEnginePage::urlChanged, this, &GuardedPage::weigh);
    auto* minute = new QTimer(this);
    minute->callOnTimeout([this] { weight = lines = links = 0; });
    minute->start(std::chrono::minutes(1));
}

// Stops the page's "beforeunload" handlers. With them a page can have the browser ask whether the user really
// wants to leave, in a dialog for which all pages wait.
void GuardedPage::keep_quiet_when_left() {
    QWebEngineScript script;
    script.setInjectionPoint(QWebEngineScript::DocumentCreation);
    script.setRunsOnSubFrames(true);
    script.setSourceCode("addEventListener('beforeunload', event => event.stopImmediatePropagation(), true)");
    scripts().insert(script);
}

bool GuardedPage::acceptNavigationRequest(const QUrl& address, NavigationType, bool is_main_frame) {
    if (!is_ours(world())) weigh(address);
    // Only these schemes are shown here. An address with any other scheme would start the program that the
    // system has for it, even from a hidden frame.
    static const QStringList shown_here{"http", "https", "about", "data", "blob"};
    bool is_page = shown_here.contains(address.scheme()) || is_from(address, own_origin);
    // `RequestGuard` checks what frames load, too, but hears of redirections only once they are followed.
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
    // A frame from elsewhere can pretend that the user has clicked with a key held, which opens a new window.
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

// Adds up the length of all addresses that a page uses, also in its frames. Reading an address of megabytes
// takes the browser seconds, and a page with one after the other leaves no time for anything else.
void GuardedPage::weigh(const QUrl& address) {
    weight += address.toEncoded().size();
    if (weight > most_weight) Q_EMIT holds_up_program();
}

bool GuardedPage::is_endless(const QString& address) const {
    return !is_ours(world()) && address.size() > longest_address;
}

bool GuardedPage::javaScriptPrompt(const QUrl& origin, const QString& question, const QString&,
                                   QString* answer) {
    if (!world().answer_at_once || !is_from(origin, world().origin)) return false;
    *answer = text(world().answer_at_once(question.toStdString()));
    return true;
}

QStringList GuardedPage::chooseFiles(FileSelectionMode mode, const QStringList&, const QStringList& types) {
    FileDialog dialog{
        .kind = mode == FileSelectOpenMultiple ? FileDialog::Kind::open_several : FileDialog::Kind::open,
        .window = window.label};
    if (!world().asks_as.empty() && (mode == FileSelectOpen || mode == FileSelectOpenMultiple)) {
        dialog.title = world().asks_as;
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
    auto wait_for_files = choose_files;  // a copy, since the window may be closed meanwhile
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

// Replaces Qt's function: functions of the program take precedence over those of its libraries. The browser
// calls it for every address in a page, even for a picture or for a link below the mouse, before it asks
// anybody. A host name full of accents would hold up all windows for minutes.
QUrl QUrl::fromEncoded(kq::EncodedAddress address, ParsingMode mode) {
    if (kq::has_endless_host({address.data(), std::size_t(address.size())})) return {};
    return QUrl(QString::fromUtf8(address), mode);
}
