/*
 * Keeps secrets in a map in memory, and refuses to store or return them while is_locked is set.
 */
#pragma once

#include <map>

#include "platform/secrets.h"

namespace kq {

struct FakeSecrets : SecretStore {
    std::map<std::string, std::string> kept;
    bool is_locked = false;

    Result<> keep(const std::string& name, const std::string& secret) override {
        if (is_locked) return fail("locked");
        kept[name] = secret;
        return {};
    }
    Result<std::string> find(const std::string& name) override {
        auto found = kept.find(name);
        // An unknown name gives the same error as a locked store.
        return is_locked || found == kept.end() ? fail("locked") : Result<std::string>(found->second);
    }
    void forget(const std::string& name) override { kept.erase(name); }
};

}  // namespace kq
