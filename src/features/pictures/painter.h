#pragma once

#include <QImage>
#include <memory>
#include <string>

#include "base/files.h"
#include "features/pictures/server_pictures.h"
#include "ipc/router.h"
#include "runtime/turns.h"

namespace kq {

struct Program;

// Whoever turns a file of others into pixels can be made to run out of memory, to calculate for hours or to
// crash. So a small program of its own does it (src/painter/), with limits for each picture, and this one
// reads no more of it than its kind and its size. Two are painted at once. What has failed is not tried
// again, unless the computer was merely too busy.
//
// The files are only read until the answer is there. PictureKind::large may be more than a picture that
// everybody sees: it gets more time and memory, and leaves one place to the others.
class Painter {
  public:
    Painter(Runtime& runtime, fs::path program);

    // The first frame of a PNG, JPEG, GIF, WebP, BMP or ICO, upright, and made smaller to fit.
    Task<QImage> pixels(const std::string& file, PictureKind kind = PictureKind::small, QSize most = {});
    // The same as a JPEG, or as a PNG where that is better.
    Task<std::string> copy(const std::string& file, QSize most, PictureKind kind = PictureKind::small,
                           Haste haste = Haste::none);

    // A drawing (SVG) that does not move.
    Task<QImage> drawing(const std::string& svg);
    // A file as a page gets it: of a drawing, one of the same size that has nothing in it but its pixels.
    Task<PageFile> for_page(PageFile file);

  private:
    struct Process;
    template <class Function>
    auto in_turn(PictureKind kind, Haste haste, Function function);

    Runtime& runtime;
    std::shared_ptr<Process> process;
    Turns all{2}, large{1};
};

// The one that all features share.
Painter& painter_of(Program& program);

}  // namespace kq
