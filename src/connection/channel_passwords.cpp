#include "connection/channel_passwords.h"

#include "session/properties.h"

namespace kq {

std::string ChannelPasswords::of(const std::string& channel) const {
    auto found = known.find(channel);
    return found == known.end() ? "" : found->second;
}

std::function<void(bool)> ChannelPasswords::fill_in(Request& request) {
    const PropertyMap params(request.params.begin(), request.params.end());
    auto channel = prop_text(params, "cid");
    std::function<void(bool)> answered = [](bool) {};
    if (request.command == "clientmove") {
        if (auto password = prop_text(params, "cpw"); !password.empty()) {
            // Store the password before the server has answered. Pages request the channel's files as soon as
            // the user is in the channel, which is a moment before the answer arrives.
            answered = [this, channel, before = std::exchange(known[channel], password)](bool accepted) {
                if (!accepted) known[channel] = before;
            };
        } else if (!params.contains("cpw") && !of(channel).empty()) {
            request.params.emplace_back("cpw", of(channel));
        }
    }
    if (auto password = params.find("channel_password"); password != params.end()) {
        if (request.command == "channeledit")
            answered = [this, channel, changed = password->second](bool accepted) {
                if (accepted) known[channel] = changed;
            };
        if (request.command == "channelcreate")
            wanted[{prop_text(params, "cpid"), prop_text(params, "channel_name")}] = password->second;
    }
    if (auto password = of(channel); !password.empty())
        for (auto& [key, value] : request.params)
            if (key == "cpw" && value.empty()) value = password;
    return answered;
}

void ChannelPasswords::created(const PropertyMap& channel) {
    auto password = wanted.extract({prop_text(channel, "cpid"), prop_text(channel, "channel_name")});
    if (password) known[prop_text(channel, "cid")] = password.mapped();
}

void ChannelPasswords::remember_first(const std::string& channel, const std::string& password) {
    if (!password.empty()) known.try_emplace(channel, password);
}

}  // namespace kq
