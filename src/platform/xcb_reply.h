#pragma once

#include <xcb/xcb.h>

#include <cstdlib>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "base/text.h"

namespace kq {

// Frees a reply of the X server, which was allocated by malloc.
struct XcbFreed {
    void operator()(void* reply) const { std::free(reply); }
};
template <class T>
std::unique_ptr<T, XcbFreed> owned(T* reply) {
    return std::unique_ptr<T, XcbFreed>(reply);
}

inline xcb_atom_t atom_named(xcb_connection_t* connection, std::string_view name) {
    auto asked = xcb_intern_atom(connection, false, std::uint16_t(name.size()), name.data());
    auto reply = owned(xcb_intern_atom_reply(connection, asked, nullptr));
    return reply ? reply->atom : xcb_atom_t(XCB_ATOM_NONE);
}

// A request for a window's property, which was already sent to the X server. `answer` waits for the reply.
// Callers that need several properties should send all requests before they wait for the first reply.
struct AskedProperty {
    xcb_connection_t* connection;
    xcb_get_property_cookie_t question;
    auto answer() const { return owned(xcb_get_property_reply(connection, question, nullptr)); }
};
inline AskedProperty ask_property(xcb_connection_t* connection, xcb_window_t window, xcb_atom_t name,
                                  std::uint32_t longest) {  // in units of 4 bytes
    return {connection, xcb_get_property(connection, false, window, name, XCB_ATOM_ANY, 0, longest)};
}

template <class T>
std::span<const T> items(const xcb_get_property_reply_t* reply) {
    if (!reply || reply->format != 8 * sizeof(T)) return {};
    return {static_cast<const T*>(xcb_get_property_value(reply)), reply->value_len};
}

inline std::string text_of(const xcb_get_property_reply_t* reply) {
    auto letters = items<char>(reply);
    std::string text(letters.begin(), letters.end());
    return valid_text(text) == text ? text : latin_text(text);
}

using ScreenConnection = std::unique_ptr<xcb_connection_t, decltype([](auto* c) { xcb_disconnect(c); })>;

}  // namespace kq
