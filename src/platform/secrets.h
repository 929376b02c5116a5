#pragma once

#include <memory>
#include <optional>
#include <string>

#include "base/result.h"

namespace kq {

// Where the desktop keeps the user's passwords, as far as it answers without asking him. Each call blocks,
// for a few seconds at most. Any thread.
class SecretStore {
  public:
    virtual ~SecretStore() = default;
    // Under a name of its own. An error when the desktop has no such place, or has locked it.
    virtual Result<> keep(const std::string& name, const std::string& secret) = 0;
    virtual Result<std::string> find(const std::string& name) = 0;
    virtual void forget(const std::string& name) = 0;
};

std::unique_ptr<SecretStore> make_secret_store();

}  // namespace kq
