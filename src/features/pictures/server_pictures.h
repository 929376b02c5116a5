#pragma once

#include <memory>
#include <string>

#include "runtime/turns.h"
#include "session/registry.h"

namespace kq {

// Icons, avatars and the pictures of a chat lie on the voice server, and a channel tree shows many at once. A
// server takes a burst of transfers for an attack: so they begin at least 350 ms apart, and not at all for a
// while after the server has complained or a login. They are fetched one after the other, but those of a chat
// can take a minute, and hold up nobody's face. What somebody waits for with his eyes on it (an avatar) goes
// before what fills the tree. The turn ends with what this gives.
enum class PictureKind { small, large };
boost::asio::awaitable<std::shared_ptr<void>> take_picture_turn(std::shared_ptr<Tab> tab, PictureKind kind,
                                                                Haste haste);

void hold_pictures_back(Tab& tab, Clock::duration duration);  // a longer pause stays

// Within a turn: the file at this path of channel 0. What may have been chance is tried twice.
Task<std::string> fetch_from_server(std::shared_ptr<Tab> tab, std::string path);

// What a page wants to give to the server: the bytes that it sends, else the file whose path it names.
Task<std::string> picture_to_upload(Runtime& runtime, const Json& payload, std::string_view path_key);

// It failed for something between here and there, which may work the next time.
bool is_passing(const Error& error);

}  // namespace kq
