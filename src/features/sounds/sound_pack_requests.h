#pragma once

#include "desktop/desktop.h"
#include "features/pictures/painter.h"
#include "features/sounds/sound_packs.h"
#include "runtime/runtime.h"
#include "voice/sound_turn.h"

namespace kq {

struct Program;
SoundPacks sound_packs_of(const Program& program);

// The sounds of events: answers the requests "soundpack:..." and "voice:play-local-sound", and serves the
// packs' files to pages under fnm-soundpack://localhost/imported/ID/FILE. `play` plays a file to the user,
// with a volume in percent; it is called on the thread pool.
void add_sound_packs(Router& router, Runtime& runtime, Desktop& desktop, Events& events, SoundPacks packs,
                     Painter& painter,
                     std::function<Result<>(const fs::path& file, double volume, SoundTurn)> play);

}  // namespace kq
