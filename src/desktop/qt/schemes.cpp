#include "desktop/qt/schemes.h"

#include <QBuffer>
#include <QPointer>
#include <QWebEngineProfile>
#include <QWebEngineUrlRequestJob>
#include <QWebEngineUrlScheme>

#include "desktop/qt/conversions.h"
#include "desktop/qt/main_thread.h"
#include "desktop/qt/page_bridge.h"

namespace kq {
namespace {

constexpr const char* page_scheme = "kq";  // the scheme of `own_origin`
constexpr const char* file_schemes[] = {"kq-picture", "fnm-soundpack", "fnm-catalog-img"};

void reply(QWebEngineUrlRequestJob* job, const PageFile& file) {
    auto* content = new QBuffer(job);
    content->setData(file.content.data(), static_cast<qsizetype>(file.content.size()));
    job->reply(QByteArray::fromStdString(file.type), content);
}

class PageFiles : public QWebEngineUrlSchemeHandler {
  public:
    PageFiles(QObject* parent, const Assets& assets) : QWebEngineUrlSchemeHandler(parent), assets(assets) {}

    void requestStarted(QWebEngineUrlRequestJob* job) override {
        // Frames from other origins must not read our files.
        if (QUrl asking = job->initiator(); !asking.isEmpty() && !is_from(asking, own_origin))
            return job->fail(QWebEngineUrlRequestJob::RequestDenied);
        if (!is_from(job->requestUrl(), own_origin)) return job->fail(QWebEngineUrlRequestJob::UrlNotFound);
        const QString path = job->requestUrl().path(QUrl::FullyDecoded);
        if (path == "/bridge.js")
            return reply(job, {page_bridge_script(popout_address()).toStdString(), "text/javascript"});
        auto file = assets.page_file(path.toStdString());
        if (!file) return job->fail(QWebEngineUrlRequestJob::UrlNotFound);
        reply(job, *file);
    }

  private:
    const Assets& assets;
};

class ProgramFiles : public QWebEngineUrlSchemeHandler {
  public:
    ProgramFiles(QObject* parent, PageWorld world, Runtime& runtime)
        : QWebEngineUrlSchemeHandler(parent), world(std::move(world)), runtime(runtime) {}

    void requestStarted(QWebEngineUrlRequestJob* job) override {
        // Refuses requests from frames of other origins. Some files are pictures that the program first
        // downloads from the internet. By loading them, such a frame could make this computer send requests.
        if (!is_from(job->initiator(), world.origin))
            return job->fail(QWebEngineUrlRequestJob::RequestDenied);
        auto address = job->requestUrl().toString(QUrl::FullyEncoded).toStdString();
        runtime.post([this, address, job = QPointer(job)] {
            world.door->file({address, world.name}, [job](Result<PageFile> file) {
                on_main_thread([job, file = std::move(file)] {
                    if (!job) return;
                    if (file)
                        reply(job, *file);
                    else
                        job->fail(QWebEngineUrlRequestJob::UrlNotFound);
                });
            });
        });
    }

  private:
    const PageWorld world;
    Runtime& runtime;
};

}  // namespace

void register_schemes() {
    auto add = [](const char* name) {
        QWebEngineUrlScheme scheme(name);
        scheme.setSyntax(QWebEngineUrlScheme::Syntax::Host);
        scheme.setFlags(QWebEngineUrlScheme::SecureScheme | QWebEngineUrlScheme::CorsEnabled);
        QWebEngineUrlScheme::registerScheme(scheme);
    };
    add(page_scheme);
    for (const char* name : file_schemes) add(name);
}

bool is_from(const QUrl& address, std::string_view origin) {
    QUrl home(text(origin));
    return !home.host().isEmpty() && address.scheme() == home.scheme() && address.host() == home.host() &&
           address.port() == home.port();
}

void serve_schemes(QWebEngineProfile& profile, const PageWorld& world, const Assets& assets,
                   Runtime& runtime) {
    if (is_ours(world) && !profile.urlSchemeHandler(page_scheme))
        profile.installUrlSchemeHandler(page_scheme, new PageFiles(&profile, assets));
    if (!world.door || profile.urlSchemeHandler(file_schemes[0])) return;
    auto* files = new ProgramFiles(&profile, world, runtime);
    for (const char* name : file_schemes) profile.installUrlSchemeHandler(name, files);
}

}  // namespace kq
