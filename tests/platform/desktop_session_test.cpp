/*
 * Checks the answer about an ending session, with a responsive and with a stopped bus.
 */
#include "platform/desktop_session.h"

#include "platform/ending_session.h"

namespace kq {
namespace {

TEST(DesktopSession, IsAskedForASecondAlsoWhereTheBusHangs) {
    EndingSession session;
    EXPECT_TRUE(is_session_ending());
    session.bus.send(SIGSTOP);
    const auto start = std::chrono::steady_clock::now();
    EXPECT_FALSE(is_session_ending());
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
    // Resumes the process before the destructor of session runs.
    session.bus.send(SIGCONT);
}

}  // namespace
}  // namespace kq
