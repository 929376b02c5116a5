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
constexpr std::size_t largest_piece = 3 << 20;

// What the page calls is Qt's own script, and ours on top of it.
QString script_text(const std::string& window) {
    QFile channel(":/qtwebchannel/qwebchannel.js");
    (void)channel.open(QIODevice::ReadOnly);
    QByteArray ours(kq_page_bridge, kq_page_bridge_end - kq_page_bridge);
    return "(label => {" + channel.readAll() + ours + "})(" + QByteArray::fromStdString(json_text(window)) +
           ")";
}

// Takes the file out of an answer; without a name when there is none.
TravellingFile take_file(Result<Json>& answer) {
    if (answer && answer->is_object())
        for (auto& [name, value] : answer->items())
            if (value.is_binary())
                return {QString::fromStdString(name), std::move(std::exchange(value, nullptr).get_binary())};
    return {};
}

QString failure_text(const Error& error) {
    return QString::fromStdString(
        json_text({{"text", error.text}, {"kind", error.kind}, {"code", error.server_code}}));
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
}

bool PageBridge::shows_our_page() const {
    return is_own_page(page->url());
}

// The start of a load would not do as the sign: one that is refused leaves the old page where it is.
void PageBridge::begin() {
    listening = false;
    incoming.clear();
    outgoing.clear();
}

void PageBridge::deliver(const QString& record) {
    if (listening && shows_our_page()) return happened(record);
    early.push_back(record);
    if (early.size() > most_early_events) early.pop_front();
}

void PageBridge::listen() {
    if (!shows_our_page()) return;
    listening = true;
    for (const QString& record : std::exchange(early, {})) happened(record);
}

void PageBridge::request(const QString& id, const QString& channel, const QString& payload,
                         const QString& file) {
    call(callbacks.page_request, id, channel, payload, file);
}

void PageBridge::command(const QString& id, const QString& name, const QString& arguments,
                         const QString& file) {
    call(callbacks.shell_command, id, name, arguments, file);
}

void PageBridge::send_piece(const QString& id, const QString& piece) {
    if (!shows_our_page()) return;
    QByteArray bytes = QByteArray::fromBase64(piece.toLatin1());
    auto& file = incoming[id].bytes;
    file.insert(file.end(), bytes.begin(), bytes.end());
}

QString PageBridge::next_piece(const QString& id) {
    auto found = outgoing.find(id);
    if (found == outgoing.end() || !shows_our_page()) return {};
    TravellingFile& file = found->second;
    std::size_t size = std::min(file.bytes.size() - file.position, largest_piece);
    if (size == 0) {
        outgoing.erase(found);
        return {};
    }
    auto start = reinterpret_cast<const char*>(file.bytes.data() + file.position);
    file.position += size;
    return QString::fromLatin1(QByteArray::fromRawData(start, qsizetype(size)).toBase64());
}

void PageBridge::call(const Door& door, const QString& id, const QString& name, const QString& value,
                      const QString& file) {
    std::vector<std::uint8_t> sent;
    if (auto found = incoming.extract(id)) sent = std::move(found.mapped().bytes);
    if (!shows_our_page()) return answered(id, false, failure_text({"Not allowed"}), "");
    runtime.post([self = QPointer(this), &door, window = window, id, name = name.toStdString(),
                  text = value.toStdString(), file = file.toStdString(), sent = std::move(sent)]() mutable {
        auto answer = [self, id](Result<Json> result) {
            TravellingFile enclosed = take_file(result);
            QString reply =
                result ? QString::fromStdString(json_text(*result)) : failure_text(result.error());
            on_main_thread(
                [self, id, ok = result.has_value(), reply, enclosed = std::move(enclosed)]() mutable {
                    if (!self || !self->shows_our_page()) return;
                    QString member = enclosed.member;
                    if (!member.isEmpty()) self->outgoing[id] = std::move(enclosed);
                    self->answered(id, ok, reply, member);
                });
        };
        auto parsed = parse_json(text);
        if (!parsed) return answer(std::unexpected(parsed.error()));
        if (!file.empty() && parsed->is_object()) (*parsed)[file] = Json::binary(std::move(sent));
        door(window, name, std::move(*parsed), answer);
    });
}

}  // namespace kq
