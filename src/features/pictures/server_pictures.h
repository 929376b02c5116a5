#pragma once

#include <memory>
#include <string>

#include "runtime/semaphore.h"
#include "session/registry.h"

namespace kq {

// Waits until the next picture may be downloaded from the voice server: an icon, an avatar or a picture of a
// chat. The turn of this picture ends when the returned pointer is destroyed.
//
// This is a rate limit: a channel tree shows many pictures at once, and a server takes a burst of transfers
// for an attack. So transfers begin at least 350 ms apart, and pause for a while after a login or when the
// server has complained. Small pictures are downloaded one after the other. A chat's picture can take a
// minute, so these pictures have a separate queue and do not delay avatars. An avatar that the user is
// looking at goes before the pictures of the tree.
enum class PictureSizeClass { small, large };
boost::asio::awaitable<std::shared_ptr<void>> take_picture_turn(std::shared_ptr<Tab> tab,
                                                                PictureSizeClass kind, Priority priority);

// Pauses the downloads of pictures from this server. If a longer pause is already running, it stays as it is.
void hold_pictures_back(Tab& tab, Clock::duration duration);

// Downloads an icon or an avatar from the voice server, which stores them among the files of channel 0. Call
// `take_picture_turn` first, and keep the pointer that it returns until the download has ended. Retries once
// if the failure may be temporary.
Task<std::string> fetch_from_server(std::shared_ptr<Tab> tab, std::string path);

// The picture that a page wants to upload, without its metadata: the bytes in its request, else the content
// of the file that it names.
Task<std::string> picture_to_upload(Runtime& runtime, const Json& payload, std::string_view path_key);

// Whether the connection to the server has caused the error, so that a later try may work.
bool is_temporary(const Error& error);

}  // namespace kq
