#include "desktop/qt/profiles.h"

#include <QCoreApplication>
#include <QWebEngineUrlRequestInterceptor>
#include <filesystem>

#include "base/build_info.h"
#include "desktop/qt/conversions.h"
#include "desktop/qt/guarded_page.h"
#include "desktop/qt/private_names.h"

namespace kq {
namespace {

constexpr seconds patience_with_engine{10};

// Creates a profile whose pages store their data in `folder`. The browser writes the profile's first file
// before the program can set `folder`. Where it writes this file depends on the application's name. So this
// function changes the name for a moment, and the file is written into the program's data folder.
std::unique_ptr<QWebEngineProfile> make_profile(const std::filesystem::path& folder) {
    if (folder.empty()) return std::make_unique<QWebEngineProfile>();
    auto application = QCoreApplication::applicationName();
    QCoreApplication::setApplicationName(text(product_name));
    auto profile = std::make_unique<QWebEngineProfile>(QString::fromStdString(folder.filename()));
    QCoreApplication::setApplicationName(application);
    profile->setPersistentStoragePath(QString::fromStdString(folder));
    profile->setCachePath(QString::fromStdString(folder));
    // A small cache in memory is enough, since nearly all files that the profile's pages load are already on
    // this computer.
    profile->setHttpCacheType(QWebEngineProfile::MemoryHttpCache);
    return profile;
}

// Whether the browser still has open files in this folder. The browser runs within this process, so the
// function checks the process's own open files.
bool has_open_files_in(const std::string& folder) {
    std::error_code gone;
    for (auto& open : std::filesystem::directory_iterator("/proc/self/fd", gone))
        if (std::filesystem::read_symlink(open, gone).string().starts_with(folder + "/")) return true;
    return false;
}

std::string host_of(const QUrl& address) {
    return address.host(QUrl::FullyEncoded).toStdString();
}

// Blocks all requests that pages with the rights of `world` may not make, whether the requests come from a
// frame, a form, a script or a worker.
class RequestGuard : public QWebEngineUrlRequestInterceptor {
  public:
    RequestGuard(QObject* parent, PageWorld world)
        : QWebEngineUrlRequestInterceptor(parent), world(std::move(world)) {}
    ~RequestGuard() override { forget_names(); }

    void interceptRequest(QWebEngineUrlRequestInfo& request) override {
        // Refuses service workers. Their sockets belong to no page, so the browser does not ask the program
        // whether they may connect.
        bool escapes = request.resourceType() == QWebEngineUrlRequestInfo::ResourceTypeServiceWorker;
        // A link that the user follows does not count as a request of the page. But a form does, because it
        // sends data that the page has written.
        bool is_link = request.resourceType() == QWebEngineUrlRequestInfo::ResourceTypeMainFrame &&
                       request.navigationType() != QWebEngineUrlRequestInfo::NavigationTypeFormSubmitted &&
                       request.requestMethod() == "GET";
        const QUrl address = request.requestUrl();
        const std::string host = host_of(address), asker = host_of(request.initiator());
        // The browser does not check to which addresses sockets connect, and Qt 6.4 does not check this for
        // forms, either. So `may_open_socket` checks both. Forms to the page's own host are always allowed,
        // because pages in the user's network use forms, too.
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
