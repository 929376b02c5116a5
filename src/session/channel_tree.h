#pragma once

#include <cstdint>
#include <memory>

#include "base/json.h"

namespace kq {

struct Session;

// The channel tree of a server as pages show it: the server, its channels, and the people in them.
//
// It stores its nodes, and an update only builds the nodes that have changed. On a server with 2,000 people,
// an update for one moved client takes much less than a millisecond.
class ChannelTree {
  public:
    ChannelTree();
    ~ChannelTree();
    ChannelTree(const ChannelTree&) = delete;

    // Updates the tree. `changes()` then returns what has changed since the previous update.
    void update(const Session& session);
    // Updates only whether a client is shown as talking. Returns false if the client is not in the tree or
    // has left.
    bool update_talking(const Session& session, std::int64_t clid);

    // Returns {"changed": [node...], "removed": [id...]}, or null if nothing has changed. In these nodes,
    // "children" contains only ids.
    Json changes() const;
    // Returns a list with the root node, which contains all other nodes. The list is empty before the first
    // update.
    Json whole() const;
    const Json* client(std::int64_t clid) const;  // the client's node; null = not in the tree

  private:
    struct State;
    std::unique_ptr<State> state;
};

}  // namespace kq
