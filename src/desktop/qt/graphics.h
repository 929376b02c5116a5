#pragma once

namespace kq {

// Without a graphics card, the processor has to emulate OpenGL, and would draw the whole window again after
// each change of a page. So windows do not use OpenGL on such computers.

void prepare_graphics();  // call it before the QApplication exists
void choose_graphics();   // call it when the QApplication exists, before the first page

}  // namespace kq
