#pragma once

#include <cstdint>
#include <memory>

#include "base/json.h"

namespace kq {

struct Session;

// The channel tree of one server as the pages show it: the server, its channels, the people in them.
//
// It keeps its nodes between two updates and writes only those anew whose look has changed: one client's move
// on a server with 2,000 people costs well below a millisecond.
class ChannelTree {
  public:
    ChannelTree();
    ~ChannelTree();
    ChannelTree(const ChannelTree&) = delete;

    // Follows the session. What is new since the last update is then in changes().
    void update(const Session& session);
    // The same for the talking marks of one client. False when the tree does not show him, or he is gone.
    bool update_talking(const Session& session, std::int64_t clid);

    // {"changed": [node...], "removed": [id...]}, null when nothing has changed. "children" of a changed node
    // lists the ids of its children, and not the nodes.
    Json changes() const;
    // A list that holds the root node with everything below it; empty before the first update.
    Json whole() const;
    const Json* client(std::int64_t clid) const;  // as the tree shows him; null when it does not

  private:
    struct State;
    std::unique_ptr<State> state;
};

}  // namespace kq
