#pragma once

namespace kq {

// Screen readers ask how many rows a cell takes, also when it has gone meanwhile: then Qt would end the
// program. Takes effect once Qt talks to them.
void guard_tables();

}  // namespace kq
