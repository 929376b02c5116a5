#pragma once

#include "desktop/desktop.h"
#include "features/pictures/painter.h"
#include "features/sounds/sound_packs.h"
#include "runtime/runtime.h"
#include "voice/sound_turn.h"

namespace kq {

struct Program;
SoundPacks sound_packs_of(const Program& program);

// Registers the request handlers for sound packs. A sound pack contains the sounds for events. The handlers
// answer "soundpack:..." and "voice:play-local-sound", and load the packs' files for pages from
// fnm-soundpack://localhost/imported/ID/FILE. `play` plays a file to the user, with a volume in percent. It
// is called on the thread pool.
void add_sound_packs(Router& router, Runtime& runtime, Desktop& desktop, Events& events, SoundPacks packs,
                     Painter& painter,
                     std::function<Result<>(const fs::path& file, double volume, SoundTurn)> play);

}  // namespace kq
