#pragma once

namespace kq {

// Whether the desktop is ending the user's session. Some close each window then, as if the user
// had. Asks the desktop, and waits for a second at most.
bool is_session_ending();

}  // namespace kq
