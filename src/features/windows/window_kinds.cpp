#include "features/windows/window_kinds.h"

#include "features/windows/windows.h"

namespace kq {
namespace {

const Json ok{{"ok", true}};

WindowRequest read_request(const Windows& windows, const WindowKind& kind, const IpcRequest& request) {
    std::vector<RouteParameter> parameters;
    for (const auto& [key, read] : kind.parameters) parameters.push_back({key, read(request.payload, key)});
    std::optional<std::string> connection;
    if (kind.for_server) {
        connection = connection_for_window(windows, request);
        parameters.push_back({"connectionId", *connection});
    }
    auto opening = window_request(windows, kind.label, build_route(kind.label, parameters));
    opening.connection = connection;
    if (kind.adapt) kind.adapt(opening, request);
    return opening;
}

}  // namespace

void Windows::add(WindowKind added) {
    auto label = added.label;
    const WindowKind& kind = kinds.emplace(label, std::move(added)).first->second;
    if (kind.opened_by_feature || label.starts_with("dialog-")) return;
    router.add("app:open-" + label + "-window", [this, &kind](IpcRequest& request) -> Task<Json> {
        CO_TRY(co_await open_window(*this, read_request(*this, kind, request)));
        co_return ok;
    });
}

bool Windows::has_own_page(std::string_view label) const {
    auto kind = find_kind(label);
    return label == "main" || (kind && !kind->from_outside);
}

const WindowKind* Windows::find_kind(std::string_view label) const {
    auto kind = kinds.find(label);
    return kind == kinds.end() ? nullptr : &kind->second;
}

std::string dialog_parameter(const IpcRequest& request, std::string_view key) {
    const Json* params = member(request.payload, "params");
    return params ? parameter_text(*params, key) : "";
}

void add_dialog_request(Windows& windows) {
    windows.router.add("app:open-dialog-window", [&windows](IpcRequest& request) -> Task<Json> {
        auto view = trimmed_text_at(request.payload, "view");
        const WindowKind* kind = windows.find_kind("dialog-" + view);
        if (!kind) co_return fail("Unbekanntes Fenster");
        std::vector<RouteParameter> parameters;
        const Json* params = member(request.payload, "params");
        if (params && params->is_object())
            for (auto& [key, value] : params->items())
                parameters.push_back({key, parameter_text(*params, key)});
        auto opening = window_request(windows, kind->label, build_route("dialog/" + view, parameters));
        if (kind->adapt) kind->adapt(opening, request);
        CO_TRY(co_await open_window(windows, std::move(opening)));
        co_return ok;
    });
}

}  // namespace kq
