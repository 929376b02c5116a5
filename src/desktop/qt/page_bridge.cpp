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

constexpr std::size_t most_early_events = 1000;
constexpr std::size_t most_events = 50'000;  // for a page that does not come to them
constexpr qsizetype most_waiting_text = 32 << 20;
constexpr std::size_t most_at_once = 250;
constexpr qsizetype most_text_at_once = 1 << 20;
constexpr std::chrono::seconds patience(10);  // with a page that takes nothing; then all others go on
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
    connect(page, &QWebEnginePage::renderProcessTerminated, this, &PageBridge::begin);
    late.setSingleShot(true);
    late.callOnTimeout(this, &PageBridge::hold_nobody_up);
}

bool PageBridge::shows_our_page() const {
    return is_own_page(page->url());
}

// The start of a load would not do as the sign: one that is refused leaves the old page where it is.
void PageBridge::begin() {
    listening = false;
    incoming.clear();
    outgoing.clear();
    hold_nobody_up();
    under_way.clear();
    hangs = false;
    late.stop();
}

void PageBridge::deliver(const QString& record, const std::shared_ptr<void>& backlog) {
    bool listens = listening && shows_our_page();
    events.push_back({record, listens && !hangs ? backlog : nullptr});
    waiting_text += record.size();
    auto most = listens ? most_events : most_early_events;
    while (events.size() > most || waiting_text > most_waiting_text) take_first();
    if (listens) pass_on_events();
}

PageBridge::Event PageBridge::take_first() {
    Event first = std::move(events.front());
    events.pop_front();
    waiting_text -= first.record.size();
    return first;
}

void PageBridge::hold_nobody_up() {
    hangs = true;
    for (Event& event : under_way) event.backlog.reset();
    for (Event& event : events) event.backlog.reset();
}

void PageBridge::listen() {
    if (!shows_our_page()) return;
    listening = true;
    pass_on_events();
}

void PageBridge::took_events() {
    under_way.clear();
    hangs = false;
    late.stop();
    if (listening && shows_our_page()) pass_on_events();
}

void PageBridge::pass_on_events() {
    if (!under_way.empty() || events.empty()) return;
    QString records;
    while (!events.empty() && under_way.size() < most_at_once && records.size() < most_text_at_once) {
        records += (records.isEmpty() ? '[' : ',') + events.front().record;
        under_way.push_back(take_first());
    }
    late.start(patience);
    happened(records + ']');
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
