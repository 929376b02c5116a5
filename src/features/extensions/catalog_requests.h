#pragma once

#include "features/pictures/painter.h"
#include "features/sounds/sound_packs.h"
#include "ipc/events.h"
#include "ipc/router.h"
#include "runtime/http.h"

namespace kq {

// What the content catalog offers ("soundpack:list-available"), its preview pictures, and the sound packs
// that are downloaded from it. `service` is its address, see Services.
void add_catalog(Router& router, Runtime& runtime, Events& events, Http http, std::string service,
                 SoundPacks packs, const fs::path& data, Painter& painter);

}  // namespace kq
