#pragma once

#include "server/headless_client.h"
#include "server/test_server.h"

namespace kq {

// Adds simulated people to all channels. From time to time one of them changes the channel, writes something,
// or leaves and is replaced. With `are_still`, they do nothing of that.
void add_people(Runtime& runtime, std::shared_ptr<TestServer> server, int count, bool are_still = false);

// Adds simulated people to the default channel, who talk without a pause.
void add_talkers(Runtime& runtime, std::shared_ptr<TestServer> server, int count);

// Adds the echo partner, a simulated client with which users can test their microphone. It repeats each
// sentence when the user stops talking, whispers back to whispers, and sends private messages back.
std::shared_ptr<HeadlessClient> add_echo(Runtime& runtime, TestServer& server);

// Some tests reach the server only as a client. They control it by messages in the server's chat (the option
// `--orders`). Every user may send them, and "!read" reads any file of this computer, so only tests switch
// this on:
// "!people 500", "!talkers 20", "!silence 20" (seconds), "!loss 5" (percent), "!jitter 40" (ms), "!restart"
// "!say 100 BASE64": sends this command to all clients 100 times. "{n}" becomes a running number, and
// "{long}" becomes 16,000 letters.
// "!lie 100000 banlist BASE64": from now on, the server answers "banlist" with 100,000 rows of this text.
// With 0 rows, it does not answer at all.
// "!honest": ends all lies
// "!file letter.txt BASE64": from now on, lists of files show these properties for this file.
void take_orders(Runtime& runtime, std::shared_ptr<TestServer> server);

}  // namespace kq
