#pragma once

namespace kq {

// Prevents a crash: when a screen reader asks how many rows a table's cell spans, and the cell is gone
// meanwhile, Qt would end the program. Does nothing until Qt talks to screen readers, so call it again later.
void guard_tables();

}  // namespace kq
