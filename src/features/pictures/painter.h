#pragma once

#include <QImage>
#include <memory>
#include <string>

#include "base/files.h"
#include "features/pictures/server_pictures.h"
#include "ipc/router.h"
#include "runtime/semaphore.h"

namespace kq {

struct Program;

// Decodes picture files from other people. Such a file can make a decoder run out of memory, calculate for
// hours or crash. So a small separate program decodes it (src/painter/), with limits for each picture. The
// main program reads only the file's format and the size of the picture. Two pictures are decoded at once. A
// file that could not be decoded is not tried again, unless the computer was too busy.
// `PictureSizeClass::large` is for pictures above the usual limits, like a photo that the user has chosen.
// They get more time and memory, but only one of them is decoded at a time.
// The functions take files by reference: the caller must keep a file until the function has finished.
class Painter {
  public:
    Painter(Runtime& runtime, fs::path program);

    // The first frame of a PNG, JPEG, GIF, WebP, BMP or ICO, upright, and made smaller if it does not fit
    // into `most`.
    Task<QImage> pixels(const std::string& file, PictureSizeClass kind = PictureSizeClass::small,
                        QSize most = {});
    // Like `pixels`, but returns a picture file: a PNG if the picture is tiny or has transparent parts,
    // otherwise a JPEG.
    Task<std::string> copy(const std::string& file, QSize most,
                           PictureSizeClass kind = PictureSizeClass::small,
                           Priority priority = Priority::none);

    // The pixels of a drawing (SVG) without animation.
    Task<QImage> drawing(const std::string& svg);
    // Prepares a file for a page. A drawing (SVG) becomes an SVG of the same size that contains only the
    // painted pixels. Other files stay unchanged.
    Task<PageFile> for_page(PageFile file);

  private:
    struct Process;
    template <class Function>
    auto in_turn(PictureSizeClass kind, Priority priority, Function function);

    Runtime& runtime;
    std::shared_ptr<Process> process;
    Semaphore all{2}, large{1};
};

// The painter that all features share.
Painter& painter_of(Program& program);

}  // namespace kq
