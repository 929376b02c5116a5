#include "features/plugins/host.h"

#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "features/plugins/blocking_call.h"
#include "features/plugins/content_type.h"
#include "features/plugins/on_pool_if_large.h"
#include "features/plugins/paths.h"
#include "features/plugins/permissions.h"
#include "features/plugins/web_servers.h"
#include "runtime/local_server.h"
#include "runtime/reply.h"
#include "runtime/semaphore.h"

namespace kq {
namespace {

// The longest message between a plugin's page and the program: a file of 64 MiB in Base64. pages/runtime.js
// has the same limit.
constexpr std::size_t largest_message = 100 << 20;

// Rate limits, far above what a plugin needs. Only the plugin that floods the program has to wait, not the
// others.
constexpr int calls_in_a_moment = 50;
constexpr milliseconds moment{10};
constexpr int most_calls_under_way = 2000, most_messages_under_way = 1000;
constexpr int most_log_lines = 1000;  // in a minute
constexpr std::size_t longest_log_line = 4000;
constexpr std::size_t heaviest_call = 64 << 10;
constexpr seconds patience_for_web{60};
// The most JSON values in one message: many small values take fifty times the memory of their text. A file is
// no problem, because it is sent as one long text.
constexpr std::size_t most_values = 4'000'000;

bool is_about_files(std::string_view op) {
    return op.starts_with("fs.") || op.starts_with("storage.") || op == "host.hash";
}

Result<Json> call_files(const PluginFiles& files, const std::string& op, const Json& arguments) {
    if (op == "host.hash") return plugin_digest(arguments);
    if (op == "storage.get") return read_plugin_storage(files.folder, arguments);
    if (op == "storage.set") return write_plugin_storage(files.folder, arguments);
    return call_plugin_files(files, op, arguments);
}

// Whether the arguments of a call are small: few values and short texts. The call is handled on the thread
// that also carries the voice, so large arguments would delay the voice. If `takes_scripts` is true, texts
// may be long.
bool is_light(const Json& value, bool takes_scripts, std::size_t& left) {
    std::size_t weight = 1;
    if (value.is_string() && !takes_scripts) weight += value.get_ref<const std::string&>().size();
    if (weight > left) return false;
    left -= weight;
    return !value.is_structured() ||
           std::ranges::all_of(value, [&](auto& child) { return is_light(child, takes_scripts, left); });
}

std::unexpected<Error> unknown_call(std::string_view op) {
    return fail("Unbekannte Plugin-Funktion: " + std::string(op));
}

Result<Json> parse_message(std::string_view text) {
    auto is_between_values = [](char letter) { return letter == ',' || letter == '[' || letter == '{'; };
    if (std::size_t(std::ranges::count_if(text, is_between_values)) > most_values)
        return fail("too many values");
    return parse_json(text);
}

// The result of a call as JSON members, without the braces around them.
std::string outcome_text(const Result<Json>& result) {
    if (result) return "\"ok\":true,\"value\":" + json_text(*result);
    auto code = result.error().kind.starts_with('E') ? Json(result.error().kind) : Json();
    return "\"ok\":false,\"error\":" + json_text(result.error().text) + ",\"code\":" + json_text(code);
}

std::string html_text(std::string text) {
    replace_all(text, "&", "&amp;");
    replace_all(text, "<", "&lt;");
    replace_all(text, ">", "&gt;");
    replace_all(text, "\"", "&quot;");
    return text;
}

LocalAnswer found(std::string type, std::string body) {
    return {.headers = {{"content-type", std::move(type)},
                        {"cache-control", "no-store"},
                        {"x-content-type-options", "nosniff"}},
            .body = std::move(body)};
}
LocalAnswer not_found() {
    auto answer = found("text/plain; charset=utf-8", "Not found");
    answer.status = 404;
    return answer;
}

}  // namespace

struct PluginHost::Page {
    Page(Runtime& runtime, PluginPage page)
        : manifest(std::move(page.manifest)),
          files(std::move(page.files)),
          went_on(runtime),
          servers(runtime),
          takes_answers(runtime),
          blocking_call_answered(runtime) {
        for (auto& permission : manifest.permissions) permissions.emplace(trim(permission));
    }

    const PluginManifest manifest;
    PluginFiles files;
    std::set<std::string, std::less<>> permissions;

    const std::string key = random_hex(32), name = random_hex(32);
    // The value of a secret cookie. Only the first window that loads the plugin's page gets it. Requests
    // without the cookie are refused, so that another program cannot use the page even if it knows the page's
    // secret URL.
    const std::string pass = random_hex(32);
    const std::string folder = "/host/" + key + "/";
    const std::string questions = "/ask/" + random_hex(32) + "/";
    std::string host, origin;
    // Removes the page's address from an error text: errors name the script in which they happened, and its
    // address has the secret key in it.
    std::string without_address(std::string text) const {
        replace_all(text, origin + folder, "");
        return text;
    }
    // The stages of the plugin's hidden page, in this order: it can be requested, its window loads it, it is
    // ready for calls, it is closed.
    enum class Stage { offered, loading, ready, closed } stage = Stage::offered;
    Signal went_on;  // notified when the page has reached its next stage
    void go_on(Stage next) {
        stage = next;
        went_on.notify();
    }
    bool is_closed() const { return stage == Stage::closed; }
    Result<> still_runs() const {
        if (is_closed()) return fail("Plugin not running: " + manifest.id);
        return {};
    }

    std::optional<WebSocket> socket;
    std::vector<std::string> unsent;
    std::map<std::uint64_t, ReplySender<Result<Json>>> asked;
    PluginWebServers servers;

    Semaphore turn_for_files{1};
    int blocked = 0;       // the number of calls that block the page now
    Signal takes_answers;  // file calls wait for this signal while the page reads answers too slowly
    const std::shared_ptr<BlockingCall> blocking_call = std::make_shared<BlockingCall>();
    Signal blocking_call_answered;

    Semaphore calls_under_way{most_calls_under_way};
    int calls_now = 0;
    Time moment_end{};
    int log_lines = 0, lines_left_out = 0;
    Time log_end{};
};

struct PluginHost::State : std::enable_shared_from_this<State> {
    State(Runtime& runtime, Program program) : runtime(runtime), program(std::move(program)) {}

    Runtime& runtime;
    Program program;
    std::optional<LocalServer> server;  // runs while there are pages
    std::map<std::string, std::shared_ptr<Page>> pages;
    std::uint64_t last_call = 0;

    using PagePointer = std::shared_ptr<Page>;

    std::shared_ptr<Page> find(const std::string& key) {
        auto page = pages.find(key);
        return page == pages.end() ? nullptr : page->second;
    }

    // ---- Messages to the page

    void send(const PagePointer& page, std::string item) {
        page->unsent.push_back(std::move(item));
        if (page->unsent.size() > 1) return;
        // Batching: all items that are added before this task runs are sent to the page in one message.
        runtime.post([page] {
            std::string message;
            for (auto& text : page->unsent) message.append(message.empty() ? "[" : ",").append(text);
            page->unsent.clear();
            if (page->socket) page->socket->send({.bytes = message + "]", .is_text = true});
        });
    }

    // Calls a function of the page and waits for its answer. `arguments` is JSON text.
    Task<Json> ask(PagePointer page, std::string method, std::string arguments, Clock::duration patience) {
        CO_TRY(page->still_runs());
        auto number = last_call++;
        auto [sender, receiver] = make_reply<Result<Json>>(runtime);
        page->asked[number] = std::move(sender);
        send(page, "{\"call\":" + std::to_string(number) + ",\"method\":" + json_text(method) +
                       ",\"args\":" + arguments + "}");
        auto answer = co_await receiver.wait(runtime.now() + patience);
        page->asked.erase(number);
        if (answer) co_return std::move(*answer);
        CO_TRY(page->still_runs());
        co_return fail("failure.pluginSilent", {{"name", page->manifest.name}}, failure::plugin_silent);
    }

    void take_reply(const PagePointer& page, const Json& arguments) {
        auto waiting = page->asked.find(
            std::uint64_t(std::max<std::int64_t>(0, integer_at(arguments, "id").value_or(0))));
        if (waiting == page->asked.end()) return;
        if (flag_at(arguments, "ok")) {
            auto value = member(arguments, "value");
            waiting->second.send(value ? *value : Json());
        } else {
            auto text = page->without_address(trimmed_text_at(arguments, "error"));
            waiting->second.send(fail(text.empty() ? "Plugin-Fehler" : text));
        }
        page->asked.erase(waiting);
    }

    // ---- Calls from the page

    // All calls are checked here: is there such a call, may the plugin make it, does the plugin still run?
    Result<> admit(const Page& page, const std::string& op, const Json& arguments) {
        auto permission = permission_for_call(op);
        if (!permission) return unknown_call(op);
        if (op.starts_with("events.")) {
            permission = permission_for_news(text_at(arguments, "kind"));
            if (!permission) return fail("Unbekanntes Plugin-Ereignis: " + text_at(arguments, "kind"));
        }
        if (!permission->empty() && !page.permissions.contains(*permission))
            return fail(missing_permission_text(page.manifest.id, *permission));
        return page.still_runs();
    }

    boost::asio::awaitable<std::string> carry_out(PagePointer page, std::string op, Json arguments) {
        if (auto admitted = admit(*page, op, arguments); !admitted)
            co_return outcome_text(std::unexpected(admitted.error()));
        if (is_about_files(op)) co_return co_await work_on_files(page, std::move(op), std::move(arguments));
        if (op == "log" || op.starts_with("host.") || op.starts_with("http."))
            co_return outcome_text(call_host(page, op, arguments));
        auto left = heaviest_call;
        if (!is_light(arguments, op.starts_with("window."), left))
            co_return outcome_text(fail("Zu viel auf einmal: " + op, "EIO"));
        co_return outcome_text(co_await program.call(page->key, std::move(op), std::move(arguments)));
    }

    // The file calls of a plugin run one after the other.
    boost::asio::awaitable<std::string> work_on_files(PagePointer page, std::string op, Json arguments) {
        auto turn = co_await page->turn_for_files.take(runtime);
        // If the page reads answers too slowly, its next file call has to wait. But a page that is blocked by
        // a call cannot read any answers, so its file calls do not wait.
        while (page->socket && page->socket->under_way() > 2 && !page->blocked && !page->is_closed())
            co_await page->takes_answers.wait();
        if (auto there = page->still_runs(); !there) co_return outcome_text(std::unexpected(there.error()));
        co_return *co_await runtime.on_pool(
            [files = page->files, op = std::move(op), arguments = std::move(arguments)] {
                return outcome_text(call_files(files, op, arguments));
            });
    }

    Result<Json> call_host(const PagePointer& page, const std::string& op, const Json& arguments) {
        if (op == "log") {
            write_log(*page, text_at(arguments, "level"), page->without_address(text_at(arguments, "text")));
        } else if (op == "host.info") {
            return info(*page);
        } else if (op == "host.ready") {
            page->go_on(Page::Stage::ready);
        } else if (op == "host.reply") {
            take_reply(page, arguments);
        } else if (op == "host.mistake") {
            auto text = page->without_address(text_at(arguments, "text"));
            program.mistaken(page->key, first_characters(text, longest_log_line));
        } else if (op == "http.listen") {
            auto wanted = std::clamp<std::int64_t>(integer_at(arguments, "port").value_or(0), 0, 65535);
            return Json{{"port", TRY(page->servers.listen(std::uint16_t(wanted), ask_for_web(page)))}};
        } else if (op == "http.close") {
            page->servers.close(
                std::uint16_t(std::max<std::int64_t>(0, integer_at(arguments, "port").value_or(0))));
        } else {
            return unknown_call(op);
        }
        return Json();
    }

    PluginWebServers::AskPage ask_for_web(const PagePointer& page) {
        return [self = weak_from_this(), weak = std::weak_ptr(page)](std::string request) -> Task<Json> {
            auto state = self.lock();
            auto owner = weak.lock();
            if (!state || !owner) co_return fail("Plugin not running");
            co_return co_await state->ask(owner, "http", std::move(request), patience_for_web);
        };
    }

    Json info(const Page& page) const {
        auto entry = page.manifest.entry;
        replace_all(entry, "\\", "/");
        return {{"id", page.manifest.id},
                {"name", page.manifest.written_name},
                {"version", page.manifest.written_version},
                {"pluginPath", path_for_plugin(page.files.folder)},
                {"permissions", page.manifest.permissions},
                {"entryUrl", "./plugin/" + entry},
                {"platform", "win32"},
                {"arch", "x64"},
                {"appVersion", program.version}};
    }

    void write_log(Page& page, std::string_view level, std::string_view text) {
        auto record_level = level == "warn"    ? LogLevel::warning
                            : level == "error" ? LogLevel::error
                                               : LogLevel::info;
        auto write = [&](std::string_view line) {
            log_record(
                {record_level, "talvori_kq", "[plugin:" + page.manifest.id + "] " + std::string(line)});
        };
        if (runtime.now() >= page.log_end) {
            if (page.lines_left_out) write(std::to_string(page.lines_left_out) + " more lines left out");
            page.log_lines = page.lines_left_out = 0;
            page.log_end = runtime.now() + seconds(60);
        }
        if (++page.log_lines > most_log_lines)
            ++page.lines_left_out;
        else
            write(first_characters(text, longest_log_line));
    }

    // ---- The page's own server

    // Finds the page that the requested address belongs to. Returns nullptr if the request comes from another
    // page or program, so that the sender cannot find out whether this page exists.
    PagePointer page_of(const LocalRequest& request) {
        constexpr std::string_view beginning = "/host/";
        const std::string path = request.path();
        auto end = path.find('/', beginning.size());
        if (!path.starts_with(beginning) || end == path.npos) return nullptr;
        auto page = find(path.substr(beginning.size(), end - beginning.size()));
        auto origin = request.header("origin");
        bool is_its_own =
            page && request.header("host") == page->host && (origin.empty() || origin == page->origin);
        return is_its_own ? page : nullptr;
    }
    static bool has_pass(const Page& page, const LocalRequest& request) {
        return request.header("cookie").contains("pass=" + page.pass);
    }

    // Windows of a plugin send their questions for the user to a secret address, which is different for each
    // plugin. This function returns the hidden page of the plugin whose address was requested, or null.
    PagePointer page_asked(const LocalRequest& request) {
        for (auto& [key, page] : pages)
            if (request.path().starts_with(page->questions)) return page;
        return nullptr;
    }

    Task<LocalAnswer> serve_question(PagePointer page, LocalRequest request) {
        auto question = parse_message(request.body);
        if (request.body.size() > heaviest_call || !question || !question->is_object()) co_return not_found();
        (*question)["winId"] = parse_integer(request.path().substr(page->questions.size())).value_or(0);
        auto outcome = co_await carry_out(page, "window.ask", std::move(*question));
        auto answer = found(content_type("x.json"), "{" + outcome + "}");
        answer.headers["access-control-allow-origin"] = "*";
        co_return answer;
    }

    Task<LocalAnswer> serve(LocalRequest request) {
        if (auto page = page_asked(request)) co_return co_await serve_question(page, std::move(request));
        auto page = page_of(request);
        if (!page) co_return not_found();
        const std::string name = request.path().substr(page->folder.size());
        if (name == "index.html") {
            if (page->stage != Page::Stage::offered) co_return not_found();
            page->go_on(Page::Stage::loading);
            auto text = program.page_file(name).value_or("");
            replace_all(text, "{{TITLE}}", html_text(page->manifest.name));
            auto answer = found(content_type(name), std::move(text));
            answer.headers["set-cookie"] = "pass=" + page->pass + "; HttpOnly; SameSite=Strict; Path=/host/";
            co_return answer;
        }
        if (!has_pass(*page, request)) co_return not_found();
        if (name == "rpc") co_return co_await serve_call(page, std::move(request.body));
        if (name == "socket" && request.wants_web_socket() && !page->socket)
            co_return LocalAnswer{
                .web_socket = [this, kept = shared_from_this(),
                               page](WebSocket socket) { return talk(page, std::move(socket)); },
                .largest_message = largest_message};
        if (name.starts_with("plugin/")) co_return co_await serve_file(page, percent_decode(name.substr(7)));
        if (auto text = program.page_file(name)) co_return found(content_type(name), std::move(*text));
        co_return not_found();
    }

    Task<LocalAnswer> serve_file(PagePointer page, std::string name) {
        auto read = [folder = page->files.folder, name]() -> Result<std::string> {
            auto place = real_path_within(folder, plugin_path(folder, name));
            if (!place) return fail("outside");
            return read_file(*place);
        };
        auto bytes = co_await runtime.on_pool(std::move(read));
        co_return bytes ? found(content_type(name), std::move(*bytes)) : not_found();
    }

    // Answers a web request from a page that is blocked until it has the answer. Usually the request contains
    // the page's call. But `call` is empty if the page has made its call through `BlockingCall` before, and
    // now fetches the answer.
    Task<LocalAnswer> serve_call(PagePointer page, std::string call) {
        std::string answer = call.empty() ? "" : co_await answer_blocked(page, std::move(call));
        while (answer.empty() && !page->is_closed())
            if (answer = page->blocking_call->take_answer(); answer.empty())
                co_await page->blocking_call_answered.wait();
        co_return found(content_type("x.json"), std::move(answer));
    }

    Task<> answer_blocking_call(PagePointer page, std::string call) {
        page->blocking_call->set_answer(co_await answer_blocked(page, std::move(call)));
        page->blocking_call_answered.notify();
        co_return Result<>();
    }

    boost::asio::awaitable<std::string> answer_blocked(PagePointer page, std::string body) {
        ++page->blocked;
        page->takes_answers.notify();
        auto turn = co_await pace(page);
        auto size = body.size();
        auto call = co_await on_pool_if_large(runtime, size,
                                              [body = std::move(body)] { return parse_message(body); });
        Json arguments;
        if (call && call->is_object() && call->contains("args")) arguments = std::move((*call)["args"]);
        auto outcome = co_await carry_out(page, call ? text_at(*call, "op") : "", std::move(arguments));
        --page->blocked;
        co_return "{" + outcome + "}";
    }

    // A rate limit: waits if the plugin makes too many calls, or if too many of its calls have not finished.
    // Keep the returned pointer until the call has finished.
    boost::asio::awaitable<std::shared_ptr<void>> pace(PagePointer page) {
        if (runtime.now() >= page->moment_end) {
            page->calls_now = 0;
            page->moment_end = runtime.now() + moment;
        }
        if (++page->calls_now > calls_in_a_moment) co_await runtime.sleep_until(page->moment_end);
        co_return co_await page->calls_under_way.take(runtime);
    }

    Task<> answer(PagePointer page, Json item, std::shared_ptr<void> turn) {
        auto kept = shared_from_this();
        auto id = json_text(item.is_object() ? item.value("id", Json()) : Json());
        Json arguments;
        if (item.is_object() && item.contains("args")) arguments = std::move(item["args"]);
        auto outcome = co_await carry_out(page, text_at(item, "op"), std::move(arguments));
        turn.reset();
        send(page, "{\"id\":" + id + "," + outcome + "}");
        co_return Result<>();
    }

    Task<> talk(PagePointer page, WebSocket socket) {
        if (page->socket || page->is_closed()) co_return Result<>();
        page->socket = std::move(socket);
        page->socket->on_taken([weak = std::weak_ptr(page)] {
            if (auto kept = weak.lock()) kept->takes_answers.notify();
        });
        while (auto message = co_await page->socket->read()) {
            auto size = message->bytes.size();
            auto items = co_await on_pool_if_large(
                runtime, size, [text = std::move(message->bytes)] { return parse_message(text); });
            if (!items || !items->is_array()) break;
            for (auto& item : *items) {
                auto turn = co_await pace(page);
                // Large calls run one after the other: many at once would not fit into memory.
                if (size / items->size() > large_message)
                    (void)co_await answer(page, std::move(item), std::move(turn));
                else
                    runtime.spawn(answer(page, std::move(item), std::move(turn)));
            }
        }
        page->socket->close();
        if (!page->is_closed()) program.lost(page->key);
        co_return Result<>();
    }
};

PluginHost::PluginHost(Runtime& runtime, Program program)
    : state(std::make_shared<State>(runtime, std::move(program))) {}

PluginHost::~PluginHost() {
    while (!state->pages.empty()) close(std::string(state->pages.begin()->first));
}

Result<PluginHost::Opened> PluginHost::open(PluginPage description) {
    if (!state->server)
        state->server = TRY(LocalServer::listen(
            state->runtime, 0,
            [weak = std::weak_ptr(state)](LocalRequest request) -> Task<LocalAnswer> {
                auto kept = weak.lock();
                if (!kept) co_return not_found();
                co_return co_await kept->serve(std::move(request));
            },
            [weak = std::weak_ptr(state)](const LocalRequest& head) {
                auto kept = weak.lock();
                if (!kept) return false;
                auto page = kept->page_of(head);
                return (page && State::has_pass(*page, head)) || kept->page_asked(head);
            },
            largest_message));
    auto page = std::make_shared<Page>(state->runtime, std::move(description));
    const auto port = std::to_string(state->server->port());
    page->host = page->name + ".localhost:" + port;
    page->origin = "http://" + page->host;
    state->pages[page->key] = page;
    page->blocking_call->open([weak = std::weak_ptr(page), state = std::weak_ptr(state),
                               &runtime = state->runtime](std::string call) {
        runtime.post([=, &runtime, call = std::move(call)]() mutable {
            auto there = state.lock();
            auto page = weak.lock();
            if (there && page) runtime.spawn(there->answer_blocking_call(std::move(page), std::move(call)));
        });
    });
    return Opened{page->key, page->origin, page->origin + page->folder + "index.html",
                  "http://127.0.0.1:" + port + page->questions,
                  std::bind_front(&BlockingCall::ask, page->blocking_call)};
}

void PluginHost::close(const std::string& key) {
    auto page = state->find(key);
    if (!page) return;
    state->pages.erase(key);
    page->go_on(Page::Stage::closed);
    page->blocking_call->close();
    page->blocking_call_answered.notify();
    page->takes_answers.notify();
    page->servers.close_all();
    page->asked.clear();
    if (page->socket) page->socket->close();
    if (state->pages.empty()) state->server.reset();
}

bool PluginHost::has_server(const std::string& key, std::uint16_t port) const {
    auto page = state->find(key);
    return page && page->servers.has(port);
}

void PluginHost::set_picked_files(const std::string& key, std::vector<fs::path> picked) {
    if (auto page = state->find(key)) page->files.picked = std::move(picked);
}

boost::asio::awaitable<bool> PluginHost::wait_until_ready(std::string key, Time until) {
    auto page = state->find(key);
    while (page && page->stage < Page::Stage::ready)
        if (!co_await page->went_on.wait(until)) break;
    co_return page && page->stage == Page::Stage::ready;
}

Task<Json> PluginHost::ask(std::string key, std::string method, Json arguments, Clock::duration patience) {
    auto page = state->find(key);
    if (!page) co_return fail("Plugin not running");
    co_return co_await state->ask(page, std::move(method), json_text(arguments), patience);
}

Task<> PluginHost::check_responsive(std::string key, Clock::duration patience) {
    auto page = state->find(key);
    if (!page) co_return fail("Plugin not running");
    auto answer = co_await state->ask(page, "ping", "{}", patience);
    if (!answer && page->blocked == 0) co_return std::unexpected(answer.error());
    co_return Result<>();
}

void PluginHost::warn(const std::string& key, std::string_view text) {
    if (auto page = state->find(key))
        state->write_log(*page, "warn", page->without_address(std::string(text)));
}

void PluginHost::tell(const std::string& key, std::string_view kind, const Json& payload) {
    auto page = state->find(key);
    if (!page || !page->socket || page->socket->under_way() > most_messages_under_way) return;
    state->send(page, "{\"event\":" + json_text(kind) + ",\"payload\":" + json_text(payload) + "}");
}

}  // namespace kq
