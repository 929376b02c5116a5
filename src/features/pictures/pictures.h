#pragma once

#include "features/pictures/painter.h"
#include "ipc/router.h"
#include "runtime/http.h"
#include "session/registry.h"

namespace kq {

// Pictures from the web that somebody else has chosen: a server's banner, the picture of a linked page,
// covers, badges. Pages show them, but never fetch them: their policy allows no address outside the program.
// What a page puts into an <img> is
//
//     kq-picture://web/?url=ADDRESS&server=CONNECTION
//
// (`outsidePicture` in the frontend writes it), and the program fetches the picture for it:
//
// - Nobody learns more than that this computer asks. There are no cookies, no referrer and no name of the
//   program.
// - It reaches into the user's own network only for a server that is there too: the banner of a server on the
//   internet cannot make the client knock at the router, that of a server in the living room may lie beside
//   it. `server` names the connection; without it only the internet is open.
// - It is a PNG, JPEG, GIF or WebP of at most 4 MiB and 8 million pixels, so that none takes more than 32 MiB
//   when it is drawn; or a drawing, of which the page gets the pixels.
void serve_pictures(Router& router, TabRegistry& tabs, Http http, Painter& painter);

}  // namespace kq
