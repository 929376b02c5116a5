#pragma once

namespace kq {

// Without a graphics card the processor has to emulate OpenGL, and each change of a page would make it draw
// the whole window anew. So windows are drawn without OpenGL there.

void prepare_graphics();  // call it before the QApplication exists
void choose_graphics();   // call it when the QApplication exists, before the first page

}  // namespace kq
