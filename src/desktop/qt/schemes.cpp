#include "desktop/qt/schemes.h"

#include <QBuffer>
#include <QPointer>
#include <QWebEngineProfile>
#include <QWebEngineUrlRequestJob>
#include <QWebEngineUrlScheme>

#include "desktop/qt/conversions.h"
#include "desktop/qt/main_thread.h"

namespace kq {
namespace {

constexpr const char* page_scheme = "kq";
constexpr const char* page_host = "app";
constexpr const char* picture_scheme = "kq-picture";
constexpr const char* file_schemes[] = {picture_scheme, "fnm-soundpack", "fnm-catalog-img", "tkqplugin"};

void reply(QWebEngineUrlRequestJob* job, const PageFile& file) {
    auto* content = new QBuffer(job);
    content->setData(file.content.data(), static_cast<qsizetype>(file.content.size()));
    job->reply(QByteArray::fromStdString(file.type), content);
}

class PageFiles : public QWebEngineUrlSchemeHandler {
  public:
    PageFiles(QObject* parent, const Assets& assets) : QWebEngineUrlSchemeHandler(parent), assets(assets) {}

    void requestStarted(QWebEngineUrlRequestJob* job) override {
        // Frames from elsewhere have no business with our files.
        if (QUrl asking = job->initiator(); !asking.isEmpty() && !is_own_page(asking))
            return job->fail(QWebEngineUrlRequestJob::RequestDenied);
        auto file = assets.page_file(job->requestUrl().path(QUrl::FullyDecoded).toStdString());
        if (job->requestUrl().host() != page_host || !file)
            return job->fail(QWebEngineUrlRequestJob::UrlNotFound);
        reply(job, *file);
    }

  private:
    const Assets& assets;
};

class ProgramFiles : public QWebEngineUrlSchemeHandler {
  public:
    ProgramFiles(QObject* parent, Runtime& runtime, const DesktopCallbacks& callbacks)
        : QWebEngineUrlSchemeHandler(parent), runtime(runtime), callbacks(callbacks) {}

    void requestStarted(QWebEngineUrlRequestJob* job) override {
        if (!callbacks.file_request) return job->fail(QWebEngineUrlRequestJob::UrlNotFound);
        // Whoever loads a picture makes this computer ask for it.
        if (job->requestUrl().scheme() == picture_scheme && !is_own_page(job->initiator()))
            return job->fail(QWebEngineUrlRequestJob::RequestDenied);
        auto address = job->requestUrl().toString(QUrl::FullyEncoded).toStdString();
        runtime.post([this, address, job = QPointer(job)] {
            callbacks.file_request(address, [job](Result<PageFile> file) {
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
    Runtime& runtime;
    const DesktopCallbacks& callbacks;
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

QUrl own_page(std::string_view page) {
    return QUrl(QString("%1://%2/").arg(page_scheme, page_host) + text(page));
}

bool is_own_page(const QUrl& address) {
    return address.scheme() == page_scheme && address.host() == page_host;
}

void serve_schemes(QWebEngineProfile& profile, const Assets& assets, Runtime& runtime,
                   const DesktopCallbacks& callbacks) {
    profile.installUrlSchemeHandler(page_scheme, new PageFiles(&profile, assets));
    auto* files = new ProgramFiles(&profile, runtime, callbacks);
    for (const char* name : file_schemes) profile.installUrlSchemeHandler(name, files);
}

}  // namespace kq
