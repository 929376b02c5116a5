#pragma once

namespace kq {

// Without a graphics card OpenGL is only played by the processor, and each change of a page would make it
// draw the whole window anew. There the windows are drawn without it.

void prepare_graphics();  // before the QApplication exists
void choose_graphics();   // with it, before the first page

}  // namespace kq
