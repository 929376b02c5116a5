#pragma once

#include "server/headless_client.h"
#include "server/test_server.h"

namespace kq {

// Made-up people spread over the channels. Now and then one of them moves, writes something, or
// leaves, and another one comes.
void add_people(Runtime& runtime, std::shared_ptr<TestServer> server, int count);

// Made-up people in the default channel who talk without a pause.
void add_talkers(Runtime& runtime, std::shared_ptr<TestServer> server, int count);

// A partner who repeats what he hears: each sentence once it is over, a whisper to him as a whisper, and
// private messages.
std::shared_ptr<HeadlessClient> add_echo(Runtime& runtime, TestServer& server);

// Lets whoever is on the server give it orders in the server's chat: "!people 500", "!talkers 20", "!silence
// 20" (seconds), "!loss 5" (percent), "!jitter 40" (ms), "!restart", "!say 100 BASE64" (a command text for
// everybody, as often as that, with its number in place of "{n}" and 16,000 letters in place of "{long}"),
// "!lie 100000 banlist BASE64" (as many such rows are the answer to that command from now on; 0 = it gets
// none), "!honest", "!file letter.txt BASE64" (what lists say of this file from now on).
// For tests that reach it only as a client.
void take_orders(Runtime& runtime, std::shared_ptr<TestServer> server);

}  // namespace kq
