/*
 * Connects the script in a web page with the program, through a `QWebChannel` object called
 * "program". Events go to the page: `deliver` queues them, and `pass_on_events` sends them in
 * batches, each after `took_events` has confirmed the one before. Calls go the other way:
 * `request` and `command` end in `call`, which posts the work to the runtime and emits `answered`
 * on the main thread. Files travel apart from the JSON, as base64 pieces under the id of their
 * call: `send_piece` before it, `next_piece` after the answer. The page can navigate at any time,
 * so its origin is compared again before events or files pass.
 */
#include "desktop/qt/page_bridge.h"

#include <QFile>
#include <QPointer>
#include <QQuickWindow>
#include <QWebChannel>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>

#include "base/text.h"
#include "desktop/qt/conversions.h"
#include "desktop/qt/main_thread.h"
#include "desktop/qt/schemes.h"
#include "desktop/qt/screen_reader_watch.h"

extern "C" const char kq_page_bridge[], kq_page_bridge_end[];  // the text of page_bridge.js

namespace kq {
namespace {

constexpr std::size_t most_early_events = 1000;
constexpr std::size_t most_events = 50'000;  // for a page that has no time for them
// Counted in UTF-16 units, as `QString::size` does, so the queue can take about 64 MiB of memory.
constexpr qsizetype most_waiting_text = 32 << 20;
constexpr std::size_t most_at_once = 250;
// Checked before an event is added, so the last event of a batch may exceed this.
constexpr qsizetype most_text_at_once = 1 << 20;
// The longest time to wait for a page that does not process its events. After that, the program no longer
// waits for the page.
constexpr std::chrono::seconds patience(10);
// A multiple of three, so that a full piece becomes base64 without padding: 3 MiB turn into 4 Mi
// characters.
constexpr std::size_t largest_piece = 3 << 20;

// Removes the file from an answer, and returns this file. If the answer contains no file, returns a file with
// an empty name.
TravellingFile take_file(Result<Json>& answer) {
    // Takes only the first binary member and leaves null in its place, since the rest of the
    // answer is then written as JSON text.
    if (answer && answer->is_object())
        for (auto& [name, value] : answer->items())
            if (value.is_binary())
                return {QString::fromStdString(name), std::move(std::exchange(value, nullptr).get_binary())};
    return {};
}

QString failure_text(const Error& error) {
    return QString::fromStdString(json_text({{"text", error.text},
                                             {"kind", error.kind},
                                             {"code", error.server_code},
                                             {"words", words_json(error)}}));
}

}  // namespace

// The random part is chosen at the first call and stays the same until the program ends.
const QString& popout_address() {
    static const QString address = text(own_origin) + "/popout.html#" + text(random_hex(32));
    return address;
}

QByteArray page_bridge_script(const QString& popouts) {
    QFile channel(":/qtwebchannel/qwebchannel.js");
    (void)channel.open(QIODevice::ReadOnly);
    QByteArray ours(kq_page_bridge, kq_page_bridge_end - kq_page_bridge);
    bool has_graphics_card = QQuickWindow::sceneGraphBackend() != "software";
    return "((hasGraphicsCard, hasReader, popouts) => {" + channel.readAll() + ours + "})(" +
           (has_graphics_card ? "true, " : "false, ") + (tells_screen_readers() ? "true" : "false") + ", '" +
           popouts.toUtf8() + "')";
}

// The JSON text is made once here. `channel` is copied into it first, because the return statement
// moves it away.
PageEvent page_event(std::string channel, Json args) {
    auto record = QString::fromStdString(json_text({{"channel", channel}, {"args", std::move(args)}}));
    return {std::move(channel), std::move(record)};
}

// The page owns the bridge as its QObject parent, so the bridge can be gone when a late answer
// arrives. `call` therefore holds it by `QPointer`.
PageBridge::PageBridge(QWebEnginePage* page, PageWorld page_world, Runtime& runtime)
    : QObject(page), page(page), world(std::move(page_world)), runtime(runtime) {
    auto* channel = new QWebChannel(page);
    channel->registerObject("program", this);
    page->setWebChannel(channel, QWebEngineScript::MainWorld);

    if (!is_ours(world)) {
        QWebEngineScript script;
        script.setInjectionPoint(QWebEngineScript::DocumentCreation);
        script.setWorldId(QWebEngineScript::MainWorld);
        script.setSourceCode(QString::fromUtf8(page_bridge_script()));
        page->scripts().insert(script);
    }
    connect(page, &QWebEnginePage::renderProcessTerminated, this, &PageBridge::begin);
    late.setSingleShot(true);
    late.callOnTimeout(this, &PageBridge::stop_waiting_for_page);
}

void PageBridge::name(std::string new_window, std::string new_route) {
    window = std::move(new_window);
    route = std::move(new_route);
    named(QString::fromStdString(window), QString::fromStdString(route));
}

bool PageBridge::is_on_own_origin() const {
    return is_from(page->url(), world.origin);
}

// Forgets the old page. Each new page calls this function when it begins. The program cannot do this itself
// when a load starts: if the load is refused, the old page stays.
void PageBridge::begin() {
    listening = false;
    incoming.clear();
    outgoing.clear();
    // This also sets `hangs`, so `hangs` must be reset after it. Events still in the queue lose
    // their `backlog` but stay there for the new page, while those under way are dropped.
    stop_waiting_for_page();
    under_way.clear();
    hangs = false;
    late.stop();
    if (!window.empty()) named(QString::fromStdString(window), QString::fromStdString(route));
    Q_EMIT begun();
}

// An event holds a reference to `backlog` until the page has confirmed it or it is dropped. A page
// that does not listen or hangs gets none, so that nobody waits for it.
void PageBridge::deliver(const PageEvent& event, const std::shared_ptr<void>& backlog) {
    if (!world.hears || !world.hears(event.channel)) return;
    bool listens = listening && is_on_own_origin();
    events.push_back({event.record, listens && !hangs ? backlog : nullptr});
    waiting_text += event.record.size();
    // Beyond the limit the oldest events go first: if 1000 wait for a page that does not listen
    // yet, the next one pushes out the first.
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

// Lets go of the references only. The batch stays in `under_way`, so a hanging page gets no
// further batch until it confirms this one.
void PageBridge::stop_waiting_for_page() {
    hangs = true;
    for (Event& event : under_way) event.backlog.reset();
    for (Event& event : events) event.backlog.reset();
}

void PageBridge::listen() {
    if (!is_on_own_origin()) return;
    listening = true;
    pass_on_events();
}

void PageBridge::took_events() {
    under_way.clear();
    hangs = false;
    late.stop();
    if (listening && is_on_own_origin()) pass_on_events();
}

// With 600 short events waiting, the page gets 250, 250 and 100, each batch as one JSON array.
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
    call(&PageDoor::request, id, channel, payload, file);
}

void PageBridge::command(const QString& id, const QString& name, const QString& arguments,
                         const QString& file) {
    call(&PageDoor::command, id, name, arguments, file);
}

void PageBridge::read_out(const QString& text) {
    if (is_ours(world) && is_on_own_origin()) reads_out(text);
}

// Pieces are appended in the order of arrival, and each is decoded alone, so each must be complete
// base64.
void PageBridge::send_piece(const QString& id, const QString& piece) {
    if (!is_on_own_origin()) return;
    QByteArray bytes = QByteArray::fromBase64(piece.toLatin1());
    auto& file = incoming[id].bytes;
    file.insert(file.end(), bytes.begin(), bytes.end());
}

// An empty string tells the page that the file has ended, and the file is then forgotten. A file
// of 7 MiB gives pieces of 3, 3 and 1 MiB, then the empty string.
QString PageBridge::next_piece(const QString& id) {
    auto found = outgoing.find(id);
    if (found == outgoing.end() || !is_on_own_origin()) return {};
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

void PageBridge::call(decltype(PageDoor::request) PageDoor::* way, const QString& id, const QString& name,
                      const QString& value, const QString& file) {
    std::vector<std::uint8_t> sent;
    // Taken out before the origin is checked, so that the pieces of a refused call do not stay in
    // memory.
    if (auto found = incoming.extract(id)) sent = std::move(found.mapped().bytes);
    if (!is_on_own_origin()) return answered(id, false, failure_text({"Not allowed"}), "");
    IpcRequest request{.channel = name.toStdString(), .window = window, .world = world.name};
    runtime.post([self = QPointer(this), door = world.door, way, id, request = std::move(request),
                  text = value.toStdString(), file = file.toStdString(), sent = std::move(sent)]() mutable {
        auto answer = [self, id](Result<Json> result) {
            TravellingFile enclosed = take_file(result);
            QString reply =
                result ? QString::fromStdString(json_text(*result)) : failure_text(result.error());
            on_main_thread(
                [self, id, ok = result.has_value(), reply, enclosed = std::move(enclosed)]() mutable {
                    // The page may have been closed or have gone elsewhere since its call. `self`
                    // is used only here, on the main thread.
                    if (!self || !self->is_on_own_origin()) return;
                    QString member = enclosed.member;
                    // Must be stored before `answered` is emitted, as the page may then ask for
                    // the first piece.
                    if (!member.isEmpty()) self->outgoing[id] = std::move(enclosed);
                    self->answered(id, ok, reply, member);
                });
        };
        auto parsed = parse_json(text);
        if (!parsed) return answer(std::unexpected(parsed.error()));
        // `file` names the member of the payload that receives the bytes. If the payload is not an
        // object, they are dropped.
        if (!file.empty() && parsed->is_object()) (*parsed)[file] = Json::binary(std::move(sent));
        request.payload = std::move(*parsed);
        ((*door).*way)(std::move(request), answer);
    });
}

}  // namespace kq
