/*
 * Runs HTTP requests with libcurl on separate threads while coroutines wait for the results.
 * `HttpClient` puts each request into a `Transfer`, `prepare` sets its curl options, and a
 * `TransferThread` drives it. curl's callbacks fill the answer or record an error, `finish`
 * completes it, and a post to the runtime wakes the coroutine. A transfer belongs to the coroutine
 * before `start` and after `done`, and to the thread in between, so its fields need no lock.
 */
#include "runtime/http.h"

#include <arpa/inet.h>
#include <curl/curl.h>
#include <pthread.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <list>
#include <mutex>
#include <thread>

#include "base/text.h"

namespace kq {
namespace {

// Counts the headers of all answers in a transfer together, including redirects, because
// `header_bytes` is never reset.
constexpr std::size_t headers_limit = 256 << 10;

// The state of one transfer. curl holds plain pointers into it (error buffer, body, callback
// data), so it must stay in place until its handle has been removed from the multi handle.
struct Transfer {
    Transfer(Runtime& runtime, HttpRequest request_) : request(std::move(request_)), done(runtime) {}
    ~Transfer() {
        curl_slist_free_all(header_lines);
        curl_easy_cleanup(handle);
    }

    HttpRequest request;
    HttpAnswer answer;
    std::optional<Error> error;
    Signal done;

    CURL* handle = curl_easy_init();
    curl_slist* header_lines = nullptr;
    char message[CURL_ERROR_SIZE] = "";
    std::size_t header_bytes = 0;

    // Stops the transfer with our own error text. curl would only report that it was stopped.
    std::size_t refuse(std::string text) {
        // The first error is kept. Returning 0 tells curl that the data was not taken, which stops
        // the transfer.
        if (!error) error = Error{std::move(text)};
        return 0;
    }
};

// curl calls this once for each header line, including the status line. The unnamed size argument
// is always 1, so `size` is the number of bytes.
std::size_t take_header(char* data, std::size_t, std::size_t size, void* user) {
    auto& transfer = *static_cast<Transfer*>(user);
    std::string_view line(data, size);
    if ((transfer.header_bytes += size) > headers_limit)
        return transfer.refuse("HTTP answer has too many headers");
    // A status line begins a new answer, for example after a redirect, so the headers of the
    // previous one are dropped.
    if (line.starts_with("HTTP/")) transfer.answer.headers.clear();
    if (auto colon = line.find(':'); colon != line.npos)
        transfer.answer.headers.emplace_back(ascii_lower(line.substr(0, colon)),
                                             trim(line.substr(colon + 1)));
    return size;
}

std::size_t take_body(char* data, std::size_t, std::size_t size, void* user) {
    auto& transfer = *static_cast<Transfer*>(user);
    long status = 0;
    curl_easy_getinfo(transfer.handle, CURLINFO_RESPONSE_CODE, &status);
    // The body of any other status goes into `answer.body` even if there is a `receive` function,
    // and there `body_limit` applies.
    if (transfer.request.receive && status >= 200 && status < 300) {
        curl_off_t total = 0;
        curl_easy_getinfo(transfer.handle, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &total);
        // curl reports an unknown length as -1, which becomes 0 here.
        if (!transfer.request.receive({data, size}, total > 0 ? std::uint64_t(total) : 0))
            return transfer.refuse("HTTP transfer was stopped");
        return size;
    }
    // The body never grows beyond the limit, so the subtraction cannot wrap around. With a limit
    // of 10 and 8 bytes stored, a piece of 5 finds room for 2.
    if (auto room = transfer.request.body_limit - transfer.answer.body.size(); size > room) {
        if (!transfer.request.accepts_partial_body) return transfer.refuse("HTTP answer is too large");
        transfer.answer.body.append(data, room);
        // Stops curl without recording an error, so that `finish` can accept the partial body.
        return 0;
    }
    transfer.answer.body.append(data, size);
    return size;
}

// curl calls this after it has resolved the host, so `may_connect` sees the actual address and not
// the name. A refusal fails this connection attempt.
curl_socket_t open_socket(void* user, curlsocktype, curl_sockaddr* address) {
    auto& transfer = *static_cast<Transfer*>(user);
    char text[INET6_ADDRSTRLEN] = "";
    const void* bytes =
        address->family == AF_INET6
            ? static_cast<const void*>(&reinterpret_cast<sockaddr_in6*>(&address->addr)->sin6_addr)
            : &reinterpret_cast<sockaddr_in*>(&address->addr)->sin_addr;
    if (!::inet_ntop(address->family, bytes, text, sizeof text) || !transfer.request.may_connect(text))
        return CURL_SOCKET_BAD;
    // `SOCK_CLOEXEC` keeps the socket from being inherited by programs that this process starts.
    return ::socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
}

// Checks the IP address before each request. `open_socket` only checks new connections, but a redirect may
// use a connection that is already open.
int check_connection(void* user, char* address, char*, int, int) {
    return static_cast<Transfer*>(user)->request.may_connect(address) ? CURL_PREREQFUNC_OK
                                                                      : CURL_PREREQFUNC_ABORT;
}

void prepare(Transfer& transfer) {
    const HttpRequest& request = transfer.request;
    // `curl_easy_setopt` is variadic and converts nothing, so each number must already have the
    // type that its option expects, mostly `long`.
    auto set = [&](CURLoption option, auto value) { curl_easy_setopt(transfer.handle, option, value); };
    set(CURLOPT_URL, request.url.c_str());
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_NOSIGNAL, 1L);
    // After a timeout, do not wait for a name server that never answers. Otherwise all other transfers would
    // wait, too.
    set(CURLOPT_QUICK_EXIT, 1L);
    set(CURLOPT_PRIVATE, &transfer);
    set(CURLOPT_ERRORBUFFER, transfer.message);
    set(CURLOPT_FOLLOWLOCATION, long(request.redirects > 0));
    set(CURLOPT_MAXREDIRS, long(request.redirects));
    set(CURLOPT_REDIR_PROTOCOLS_STR, ascii_lower(request.url).starts_with("https:") ? "https" : "http,https");
    set(CURLOPT_TIMEOUT_MS, long(request.timeout.count()));
    set(CURLOPT_CONNECTTIMEOUT_MS, long(request.connect_timeout.count()));
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    set(CURLOPT_LOW_SPEED_TIME, long(request.silence_timeout.count()));
    set(CURLOPT_HEADERFUNCTION, take_header);
    set(CURLOPT_HEADERDATA, &transfer);
    set(CURLOPT_WRITEFUNCTION, take_body);
    set(CURLOPT_WRITEDATA, &transfer);
    // Through a proxy, the checks would see the proxy's address instead of the target's. The empty
    // string also turns off proxies from the environment.
    if (request.may_connect) {
        set(CURLOPT_OPENSOCKETFUNCTION, open_socket);
        set(CURLOPT_OPENSOCKETDATA, &transfer);
        set(CURLOPT_PROXY, "");
        set(CURLOPT_PREREQFUNCTION, check_connection);
        set(CURLOPT_PREREQDATA, &transfer);
    }
    // curl takes "Name:" as an order to remove a header. To send one with an empty value, it needs
    // "Name;".
    for (auto& [name, value] : request.headers)
        transfer.header_lines = curl_slist_append(transfer.header_lines,
                                                  (value.empty() ? name + ";" : name + ": " + value).c_str());
    // curl does not copy the body, which therefore must stay in the transfer. The explicit size
    // allows zero bytes in it.
    if (request.body) {
        set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request.body->size()));
        set(CURLOPT_POSTFIELDS, request.body->data());
        // Removes curl's own "Expect" header, with which it would wait for the server's consent
        // before sending a larger body.
        transfer.header_lines = curl_slist_append(transfer.header_lines, "Expect:");
    }
    set(CURLOPT_HTTPHEADER, transfer.header_lines);
    if (request.only_head) set(CURLOPT_NOBODY, 1L);
}

void finish(Transfer& transfer, CURLcode code) {
    // If partial bodies are accepted and some of the body has arrived, curl's failure is ignored,
    // even a timeout. An error from `refuse` stays.
    bool will_do = transfer.request.accepts_partial_body && !transfer.answer.body.empty();
    if (code != CURLE_OK && !transfer.error && !will_do) {
        if (code == CURLE_OPERATION_TIMEDOUT)
            transfer.error = http_timeout;
        else
            transfer.error = Error{*transfer.message ? transfer.message : curl_easy_strerror(code)};
    }
    long status = 0;
    // This text belongs to the curl handle, so it is copied into the answer below.
    const char* url = nullptr;
    curl_easy_getinfo(transfer.handle, CURLINFO_RESPONSE_CODE, &status);
    curl_easy_getinfo(transfer.handle, CURLINFO_EFFECTIVE_URL, &url);
    transfer.answer.status = int(status);
    transfer.answer.url = url ? url : transfer.request.url;
}

// A thread that runs transfers. The destructor cancels them.
class TransferThread {
  public:
    explicit TransferThread(Runtime& runtime_)
        : runtime(runtime_), thread([this](std::stop_token stop) { run(stop); }) {}
    // The stop request must come before the wakeup, or the thread could go back to sleep for up to
    // a minute. The multi handle may only be cleaned up once the thread has ended and the
    // transfers are freed.
    ~TransferThread() {
        thread.request_stop();
        curl_multi_wakeup(multi);
        thread.join();
        running.clear();
        curl_multi_cleanup(multi);
    }

    // Other threads must not add handles to `multi` while it is in use, so the transfer waits in
    // `added`. A wakeup also counts if the thread is not sleeping yet: the next poll then returns
    // at once.
    void start(std::shared_ptr<Transfer> transfer) {
        {
            std::lock_guard lock(mutex);
            added.push_back(std::move(transfer));
        }
        curl_multi_wakeup(multi);
    }

  private:
    void run(std::stop_token stop) {
        pthread_setname_np(pthread_self(), "kq-http");
        while (!stop.stop_requested()) {
            {
                std::lock_guard lock(mutex);
                for (auto& transfer : added) curl_multi_add_handle(multi, transfer->handle);
                // Moves all entries and leaves `added` empty, so no handle is added twice.
                running.splice(running.end(), added);
            }
            int count = 0;
            curl_multi_perform(multi, &count);
            while (CURLMsg* message = curl_multi_info_read(multi, &count))
                if (message->msg == CURLMSG_DONE) end(message->easy_handle, message->data.result);
            // One minute is only the upper bound. Network activity, curl's own timers and a wakeup
            // end the wait earlier.
            curl_multi_poll(multi, nullptr, 0, 60'000, nullptr);
        }
        // The handles must leave `multi` before the transfers free them.
        for (auto& transfer : running) curl_multi_remove_handle(multi, transfer->handle);
    }

    void end(CURL* handle, CURLcode code) {
        auto transfer = std::ranges::find(running, handle, &Transfer::handle);
        finish(**transfer, code);
        // Must happen before the post: afterwards the coroutine may release the transfer, and its
        // handle with it.
        curl_multi_remove_handle(multi, handle);
        // `done` is notified on the runtime thread, where the coroutine waits. The moved pointer
        // keeps the transfer alive until then.
        runtime.post([ended = std::move(*transfer)] { ended->done.notify(); });
        running.erase(transfer);
    }

    Runtime& runtime;
    CURLM* multi = curl_multi_init();
    std::list<std::shared_ptr<Transfer>> running;  // only the thread of this object uses this list
    std::mutex mutex;
    std::list<std::shared_ptr<Transfer>> added;
    // Declared last, because the thread starts in the constructor and `run` uses the members
    // above.
    std::jthread thread;
};

}  // namespace

std::string HttpAnswer::header(std::string_view name) const {
    auto found = std::ranges::find(headers, name, &HttpHeaders::value_type::first);
    return found == headers.end() ? "" : found->second;
}

struct HttpClient::State {
    explicit State(Runtime& runtime_) : runtime(runtime_), common(runtime_) {}
    Runtime& runtime;
    TransferThread common;
    // one thread for each transfer with a `receive` function, because that function may block
    std::list<TransferThread> single;
};

HttpClient::HttpClient(Runtime& runtime) {
    curl_global_init(CURL_GLOBAL_DEFAULT);
    // Creating the state starts a thread and creates curl handles, so curl's global setup must
    // come first.
    state = std::make_unique<State>(runtime);
}
HttpClient::~HttpClient() = default;

Task<HttpAnswer> HttpClient::operator()(HttpRequest request) {
    // A line break would begin another header, and a zero byte would cut the text where curl gets
    // it as a C string.
    for (auto& [name, value] : request.headers)
        if ((name + value).find_first_of(std::string_view("\r\n\0", 3)) != std::string::npos)
            co_return fail("HTTP header holds a line break");
    auto transfer = std::make_shared<Transfer>(state->runtime, std::move(request));
    prepare(*transfer);
    if (transfer->request.receive) {
        // A list keeps `carrier` valid while other requests add or erase their threads during the
        // wait.
        auto carrier = state->single.emplace(state->single.end(), state->runtime);
        carrier->start(transfer);
        co_await transfer->done.wait();
        // Joins the thread, which has already finished its only transfer, so the wait is short.
        state->single.erase(carrier);
    } else {
        state->common.start(transfer);
        co_await transfer->done.wait();
    }
    if (transfer->error) co_return std::unexpected(*transfer->error);
    co_return std::move(transfer->answer);
}

}  // namespace kq
