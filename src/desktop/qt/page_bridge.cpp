#include "desktop/qt/page_bridge.h"

#include <QFile>
#include <QPointer>
#include <QWebChannel>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>

#include "desktop/qt/main_thread.h"
#include "desktop/qt/schemes.h"

extern "C" const char kq_page_bridge[], kq_page_bridge_end[];  // page_bridge.js

namespace kq {
namespace {

constexpr int most_early_events = 1000;

// What the page calls is Qt's own script, and ours on top of it.
QString script_text(const std::string& window) {
    QFile channel(":/qtwebchannel/qwebchannel.js");
    (void)channel.open(QIODevice::ReadOnly);
    QByteArray ours(kq_page_bridge, kq_page_bridge_end - kq_page_bridge);
    return "(label => {" + channel.readAll() + ours + "})(" + QByteArray::fromStdString(json_text(window)) +
           ")";
}

}  // namespace

PageBridge::PageBridge(QWebEnginePage* page, std::string window_label, Runtime& runtime,
                       const DesktopCallbacks& callbacks)
    : QObject(page), page(page), window(std::move(window_label)), runtime(runtime), callbacks(callbacks) {
    auto* channel = new QWebChannel(page);
    channel->registerObject("program", this);
    page->setWebChannel(channel, QWebEngineScript::MainWorld);

    QWebEngineScript script;
    script.setName("kq");
    script.setInjectionPoint(QWebEngineScript::DocumentCreation);
    script.setWorldId(QWebEngineScript::MainWorld);
    script.setRunsOnSubFrames(false);
    script.setSourceCode(script_text(window));
    page->scripts().insert(script);

    connect(page, &QWebEnginePage::loadStarted, this, [this] { listening = false; });
}

void PageBridge::deliver(const QString& record) {
    if (listening) return happened(record);
    early.push_back(record);
    if (early.size() > most_early_events) early.pop_front();
}

void PageBridge::listen() {
    listening = true;
    for (const QString& record : std::exchange(early, {})) happened(record);
}

void PageBridge::request(const QString& id, const QString& channel, const QString& payload) {
    call(callbacks.page_request, id, channel, payload);
}

void PageBridge::command(const QString& id, const QString& name, const QString& arguments) {
    call(callbacks.shell_command, id, name, arguments);
}

void PageBridge::call(const Door& door, const QString& id, const QString& name, const QString& value) {
    if (!is_own_page(page->url())) return answered(id, false, "Not allowed");
    runtime.post([self = QPointer(this), &door, window = window, id, name = name.toStdString(),
                  text = value.toStdString()] {
        auto answer = [self, id](Result<Json> result) {
            QString reply = QString::fromStdString(result ? json_text(*result) : result.error().text);
            on_main_thread([self, id, ok = result.has_value(), reply] {
                if (self) self->answered(id, ok, reply);
            });
        };
        auto parsed = parse_json(text);
        if (!parsed) return answer(std::unexpected(parsed.error()));
        door(window, name, std::move(*parsed), answer);
    });
}

}  // namespace kq
