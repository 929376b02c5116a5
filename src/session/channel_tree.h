#pragma once

#include <cstdint>
#include <memory>

#include "base/json.h"

namespace kq {

struct Session;

// The channel tree of one server as the pages show it: the server, its channels and the people in them.
//
// It keeps its nodes from one update to the next, and builds only those again that look different. If one
// client moves on a server with 2,000 people, an update takes well below a millisecond.
class ChannelTree {
  public:
    ChannelTree();
    ~ChannelTree();
    ChannelTree(const ChannelTree&) = delete;

    // Updates the tree from the session. `changes()` then has what is new since the last update.
    void update(const Session& session);
    // Only updates whether one client is shown as talking. False if the tree does not show the client, or it
    // has left.
    bool update_talking(const Session& session, std::int64_t clid);

    // {"changed": [node...], "removed": [id...]}, null when nothing has changed. "children" of a changed node
    // lists the ids of its children, and not the nodes.
    Json changes() const;
    // A list that holds the root node with everything below it; empty before the first update.
    Json whole() const;
    const Json* client(std::int64_t clid) const;  // the client's node; null = not in the tree

  private:
    struct State;
    std::unique_ptr<State> state;
};

}  // namespace kq
