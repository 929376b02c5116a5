#pragma once

#include "platform/own_service.h"

namespace kq {

// Replaces the desktop's session manager, and reports that the user's session is ending.
class EndingSession : public OwnService {
  public:
    EndingSession() : OwnService("org.kde.ksmserver", "/KSMServer", "org.kde.KSMServerInterface", methods) {}

  private:
    static int say_yes(sd_bus_message* question, void*, sd_bus_error*) {
        return sd_bus_reply_method_return(question, "b", 1);
    }
    static constexpr sd_bus_vtable methods[] = {
        SD_BUS_VTABLE_START(0), SD_BUS_METHOD("isShuttingDown", "", "b", say_yes, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_VTABLE_END};
};

}  // namespace kq
