#pragma once

namespace kq {

// Whether the desktop is ending the user's session. Some desktops then close each window as if the user had
// closed it. Waits for the desktop's answer, for a second at most.
bool is_session_ending();

}  // namespace kq
