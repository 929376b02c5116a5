#pragma once

#include <memory>
#include <optional>
#include <string>

#include "base/result.h"

namespace kq {

// The desktop's storage for the user's passwords. It is used only if the desktop does not have to ask the
// user. Each call blocks for up to a few seconds. Thread-safe.
class SecretStore {
  public:
    virtual ~SecretStore() = default;
    // Stores a secret by name. Fails if the desktop has no such storage, or has locked it.
    virtual Result<> keep(const std::string& name, const std::string& secret) = 0;
    virtual Result<std::string> find(const std::string& name) = 0;
    virtual void forget(const std::string& name) = 0;
};

std::unique_ptr<SecretStore> make_secret_store();

}  // namespace kq
