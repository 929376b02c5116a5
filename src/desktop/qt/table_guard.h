#pragma once

namespace kq {

// Prevents a crash in Qt: a screen reader may ask how many rows a table cell spans while the page removes
// that cell. Call this several times, because it does nothing until Qt has connected to screen readers.
void guard_tables();

}  // namespace kq
