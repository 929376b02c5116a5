#pragma once

#include <memory>
#include <optional>
#include <string>

#include "base/result.h"

namespace kq {

// The place where the desktop keeps the user's passwords. Used only as far as it answers without asking the
// user. Each call blocks, for a few seconds at most. Any thread may call it.
class SecretStore {
  public:
    virtual ~SecretStore() = default;
    // Stores a secret under a name. Fails if the desktop has no such place, or has locked it.
    virtual Result<> keep(const std::string& name, const std::string& secret) = 0;
    virtual Result<std::string> find(const std::string& name) = 0;
    virtual void forget(const std::string& name) = 0;
};

std::unique_ptr<SecretStore> make_secret_store();

}  // namespace kq
