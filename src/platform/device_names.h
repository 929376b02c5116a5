#pragma once

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <vector>

namespace kq {

// Gives devices with the same name different names. A device never changes its name, even if other devices
// are plugged in or the program restarts. Otherwise the program could record from another headset than the
// user has chosen.
class DeviceNames {
  public:
    // for each name, the id of the device that has this name or had it last
    std::map<std::string, std::string> owners;

    // Makes the names of all devices unique. A `Device` has an `id` that never changes and a `name` that
    // users see. Call this whenever the list of devices may have changed.
    template <class Device>
    void make_names_unique(std::vector<Device>& devices) {
        auto numbered = [](const std::string& name, int number) {
            return number == 1 ? name : name + " (" + std::to_string(number) + ")";
        };
        std::set<std::string> taken;
        std::vector<Device*> unnamed;
        for (Device& device : devices) {
            auto owner = owners.find(device.name);
            int number = 1;
            while (owner != owners.end() && owner->second != device.id)
                owner = owners.find(numbered(device.name, ++number));
            if (owner != owners.end() && taken.insert(owner->first).second)
                device.name = owner->first;
            else
                unnamed.push_back(&device);
        }
        std::ranges::sort(unnamed, {}, &Device::id);
        for (Device* device : unnamed) {
            int number = 1;
            while (!taken.insert(numbered(device->name, number)).second) ++number;
            device->name = numbered(device->name, number);
            owners[device->name] = device->id;
        }
        constexpr std::size_t most_kept = 200;
        if (owners.size() > most_kept)
            std::erase_if(owners, [&](auto& each) { return !taken.contains(each.first); });
    }
};

}  // namespace kq
