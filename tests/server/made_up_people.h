#pragma once

#include "server/headless_client.h"
#include "server/test_server.h"

namespace kq {

// Adds simulated people to all channels. From time to time one of them changes the channel, writes something,
// or leaves and is replaced.
void add_people(Runtime& runtime, std::shared_ptr<TestServer> server, int count);

// Adds simulated people to the default channel, who talk without a pause.
void add_talkers(Runtime& runtime, std::shared_ptr<TestServer> server, int count);

// Adds the echo partner, a simulated client with which users can test their microphone. It repeats each
// sentence when the user stops talking, whispers back to whispers, and sends private messages back.
std::shared_ptr<HeadlessClient> add_echo(Runtime& runtime, TestServer& server);

// Lets every user give the server orders in the server's chat, for tests that reach the server only as a
// client:
// "!people 500", "!talkers 20", "!silence 20" (seconds), "!loss 5" (percent), "!jitter 40" (ms), "!restart";
// "!say 100 BASE64": sends this command text to everybody 100 times, with a running number in place of "{n}"
// and 16,000 letters in place of "{long}";
// "!lie 100000 banlist BASE64": answers "banlist" with that many rows of this text from now on, 0 = with
// nothing at all; "!honest" ends all lies;
// "!file letter.txt BASE64": lists of files show these properties for this file from now on.
void take_orders(Runtime& runtime, std::shared_ptr<TestServer> server);

}  // namespace kq
