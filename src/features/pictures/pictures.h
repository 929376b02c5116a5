#pragma once

#include "features/pictures/painter.h"
#include "ipc/router.h"
#include "runtime/http.h"
#include "session/registry.h"

namespace kq {

// Serves pictures from the web that somebody else has chosen: a server's banner, the picture of a linked
// page, covers, badges. Pages must not load them from the web themselves: their security policy forbids it.
// Instead a page puts this address into an <img>, see `outsidePicture` in the frontend:
//
//     kq-picture://web/?url=ADDRESS&server=CONNECTION
//
// The program then downloads the picture, with these rules:
//
// - The request has no cookies, no referrer and no name of the program, so that the web site learns as little
//   as possible about the user.
// - `server` names the connection to the server that has chosen the picture. Only a server in the user's own
//   network may show pictures from that network. Otherwise a server on the internet could make the program
//   send requests to the user's router. Without `server` only pictures from the internet are allowed.
// - The file must be a PNG, JPEG, GIF or WebP of at most 4 MiB and 8 million pixels, so that each picture
//   takes at most 32 MiB of memory when it is drawn. For a drawing (SVG) the page gets only the painted
//   pixels.
void serve_pictures(Router& router, TabRegistry& tabs, Http http, Painter& painter);

}  // namespace kq
