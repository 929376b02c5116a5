#include "desktop/qt/profiles.h"

#include <QCoreApplication>
#include <QWebEngineUrlRequestInterceptor>
#include <filesystem>

#include "base/build_info.h"
#include "desktop/qt/conversions.h"
#include "desktop/qt/guarded_page.h"
#include "desktop/qt/names_at_home.h"

namespace kq {
namespace {

constexpr seconds patience_with_engine{10};

// Makes a profile whose pages store their data in `folder`. A profile writes its first file before it can be
// told of its folder, and below a folder with the application's name. So for that moment the application is
// named like the program's data folder.
std::unique_ptr<QWebEngineProfile> make_profile(const std::filesystem::path& folder) {
    if (folder.empty()) return std::make_unique<QWebEngineProfile>();
    auto application = QCoreApplication::applicationName();
    QCoreApplication::setApplicationName(text(product_name));
    auto profile = std::make_unique<QWebEngineProfile>(QString::fromStdString(folder.filename()));
    QCoreApplication::setApplicationName(application);
    profile->setPersistentStoragePath(QString::fromStdString(folder));
    profile->setCachePath(QString::fromStdString(folder));
    // A small cache in memory is enough: nearly everything that these pages load is on this computer already.
    profile->setHttpCacheType(QWebEngineProfile::MemoryHttpCache);
    return profile;
}

// Whether the browser still has files open in this folder. It runs within this process, so they are among
// this process's open files.
bool has_open_files_in(const std::string& folder) {
    std::error_code gone;
    for (auto& open : std::filesystem::directory_iterator("/proc/self/fd", gone))
        if (std::filesystem::read_symlink(open, gone).string().starts_with(folder + "/")) return true;
    return false;
}

std::string host_of(const QUrl& address) {
    return address.host(QUrl::FullyEncoded).toStdString();
}

// Refuses what the world's pages must not load, whoever asks for it: a frame, a form, a script, a worker.
class RequestGuard : public QWebEngineUrlRequestInterceptor {
  public:
    RequestGuard(QObject* parent, PageWorld world)
        : QWebEngineUrlRequestInterceptor(parent), world(std::move(world)) {}
    ~RequestGuard() override { forget_names(); }

    void interceptRequest(QWebEngineUrlRequestInfo& request) override {
        // Service workers are refused: their sockets belong to no page, and the browser asks nobody about
        // them.
        bool escapes = request.resourceType() == QWebEngineUrlRequestInfo::ResourceTypeServiceWorker;
        // A link that the user follows does not count as a request of the page: the user goes there. A form
        // does count, because it brings along what the page has written.
        bool is_link = request.resourceType() == QWebEngineUrlRequestInfo::ResourceTypeMainFrame &&
                       request.navigationType() != QWebEngineUrlRequestInfo::NavigationTypeFormSubmitted &&
                       request.requestMethod() == "GET";
        const QUrl address = request.requestUrl();
        const std::string host = host_of(address), asker = host_of(request.initiator());
        // The browser does not check where sockets lead, nor forms with Qt 6.4. Forms to the page's own host
        // are fine, because pages on the user's network have forms, too.
        bool is_socket = request.resourceType() == QWebEngineUrlRequestInfo::ResourceTypeWebSocket;
        bool is_form = request.resourceType() == QWebEngineUrlRequestInfo::ResourceTypeMainFrame &&
                       !is_link && host != asker;
        request.block(escapes || !may_fetch(world, address, is_link ? address : request.initiator()) ||
                      ((is_socket || is_form) && !may_open_socket(host, asker)));
    }

  private:
    const PageWorld world;
};

}  // namespace

QWebEngineProfile* Profiles::get(const PageWorld& world) {
    auto& [profile, owner] = profiles[world.data_folder];
    if (profile) return profile.get();
    profile = make_profile(world.data_folder);
    owner = is_ours(world) ? "" : world.name;
    if (world.may_fetch) profile->setUrlRequestInterceptor(new RequestGuard(profile.get(), world));
    prepare(*profile);
    return profile.get();
}

void Profiles::end_all_but(const std::set<std::string>& worlds) {
    std::erase_if(profiles, [&](auto& each) {
        auto& [folder, profile] = each;
        if (profile.world.empty() || worlds.contains(profile.world)) return false;
        if (!folder.empty()) ending[folder] = Clock::now() + patience_with_engine;
        return true;
    });
}

bool Profiles::is_ending(const std::string& folder) {
    auto found = ending.find(folder);
    if (found == ending.end()) return false;
    if (Clock::now() < found->second && has_open_files_in(folder)) return true;
    ending.erase(found);
    return false;
}

}  // namespace kq
