#pragma once

#include "server/headless_client.h"
#include "server/test_server.h"

namespace kq {

// Made-up people spread over the channels. Now and then one of them moves or says something.
void add_people(Runtime& runtime, std::shared_ptr<TestServer> server, int count);

// Made-up people in the default channel who talk without a pause.
void add_talkers(Runtime& runtime, std::shared_ptr<TestServer> server, int count);

// A partner who repeats what he hears: each sentence once it is over, a whisper to him as a whisper, and
// private messages.
std::shared_ptr<HeadlessClient> add_echo(Runtime& runtime, TestServer& server);

}  // namespace kq
