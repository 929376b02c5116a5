#pragma once

namespace kq {

// Prevents a crash in Qt. A screen reader can ask how many rows a table cell spans while the page removes
// that cell, and Qt would end the program. This does nothing until Qt has connected to screen readers, so
// call it again later.
void guard_tables();

}  // namespace kq
