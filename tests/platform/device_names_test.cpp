#include "platform/device_names.h"

#include <gtest/gtest.h>

namespace kq {
namespace {

TEST(DeviceNames, EachDeviceKeepsItsOwn) {
    struct Device {
        std::string id, name;
    };
    DeviceNames names;
    // Several headsets have the same name, so the program adds numbers to tell them apart. Each step contains
    // the ids of the connected headsets, in the sound server's order, and the names that the program must
    // show.
    for (auto [ids, wanted] : std::vector<std::pair<std::string, std::string>>{
             {"ba", "b: Headset (2), a: Headset"},
             {"b", "b: Headset (2)"},
             {"ab", "a: Headset, b: Headset (2)"},
             {"a", "a: Headset"},
             {"", ""},
             {"bc", "b: Headset (2), c: Headset"},
             {"abc", "a: Headset (3), b: Headset (2), c: Headset"}}) {
        std::vector<Device> devices;
        for (char id : ids) devices.push_back({{id}, "Headset"});
        names.make_names_unique(devices);
        std::string called;
        for (auto& [id, name] : devices) called += (called.empty() ? "" : ", ") + id + ": " + name;
        EXPECT_EQ(called, wanted);
    }

    DeviceNames next_start;
    next_start.owners = names.owners;
    std::vector<Device> devices{{"b", "Headset"}};
    next_start.make_names_unique(devices);
    EXPECT_EQ(devices[0].name, "Headset (2)");
}

}  // namespace
}  // namespace kq
