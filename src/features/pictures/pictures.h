#pragma once

#include "features/pictures/painter.h"
#include "ipc/router.h"
#include "runtime/http.h"
#include "session/registry.h"

namespace kq {

// Serves pictures from the web that somebody else has chosen: a server's banner, the picture of a linked
// page, covers, badges. Pages show them, but never fetch them: their security policy allows no address
// outside the program. What a page puts into an <img> is
//
//     kq-picture://web/?url=ADDRESS&server=CONNECTION
//
// (`outsidePicture` in the frontend writes it), and the program fetches the picture for it:
//
// - The web site learns no more than that this computer asks. The request has no cookies, no referrer and no
//   name of the program.
// - Addresses in the user's own network are allowed only for a server that is there, too. So the banner of a
//   server on the internet cannot make the program send requests to the router, but a server in the living
//   room may have its banner beside it. `server` names the connection; without it only the internet is
//   allowed.
// - The file must be a PNG, JPEG, GIF or WebP of at most 4 MiB and 8 million pixels, so that none takes more
//   than 32 MiB when it is drawn. Of a drawing (SVG) the page gets only the pixels.
void serve_pictures(Router& router, TabRegistry& tabs, Http http, Painter& painter);

}  // namespace kq
