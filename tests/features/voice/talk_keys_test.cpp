/*
 * Checks how held keys become push-to-talk, whispers and hotkey actions, and who hears the user as
 * a result. A test configures bindings with ask, then moves keys with press and release, or lets
 * pages and the desktop report them. It reads the outcome from get-state, from the emitted events
 * or from the outgoing voice packets. The steps of a test build on each other, because held keys,
 * chosen targets and the muted state carry over from one step to the next. PageInFront adds a page
 * that can hang, to check that key reports which arrive late do not open the microphone.
 */
#include "features/voice/talk_keys.h"

#include <gmock/gmock.h>

#include <thread>

#include "base/moment.h"
#include "features/voice/voice_program.h"
#include "session/notifications.h"
#include "session/voice_routing.h"

namespace kq {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The outer list has one entry for each key of the chord, and the inner list has the codes that
// can stand for this key. So "ctrl" is one entry with three codes: the general one, the left key
// and the right key.
TEST(Hotkey, TextsAreChordsOfKeys) {
    using Keys = std::vector<std::vector<KeyCode>>;
    const std::vector<KeyCode> ctrl{0x11, 0xa2, 0xa3}, shift{0x10, 0xa0, 0xa1};
    // Spaces and letter case do not matter, and an empty part after a real key is dropped, so
    // "ctrl++" is just Ctrl. A lone "+" is the plus character itself. Function keys count up from
    // 0x70: F5 is 0x70 + 4 = 0x74, with or without a leading zero, and F24 is 0x70 + 23 = 0x87.
    // The number after "vk" is decimal. Characters without a code of their own here, such as "ä",
    // are stored as character_key plus their code point.
    for (auto& [text, keys] : std::vector<std::pair<std::string, Keys>>{
             {"Ctrl + SHIFT+x", {ctrl, shift, {'X'}}},
             {"ctrl++", {ctrl}},
             {" + ", {{character_key + '+'}}},
             {"F24", {{0x87}}},
             {"f05", {{0x74}}},
             {"f", {{'F'}}},
             {"numpad9", {{0x69}}},
             {"vk300", {{300}}},
             {"-", {{0xbd, 0x6d}}},
             {"7+ä", {{'7'}, {character_key + 0xe4}}},
         }) {
        auto hotkey = parse_hotkey(text);
        ASSERT_TRUE(hotkey) << text;
        EXPECT_EQ(hotkey->keys, keys) << text;
        EXPECT_FALSE(hotkey->ends_with_mouse) << text;
    }
    // Only the last part of the text decides ends_with_mouse, so the same two keys give different
    // answers in different order.
    EXPECT_TRUE(parse_hotkey("ctrl+Mouse4")->ends_with_mouse);
    EXPECT_FALSE(parse_hotkey("mouse4+ctrl")->ends_with_mouse);
    // One unknown part spoils the whole text: "ctrl+foo" does not shrink to Ctrl, which would fire
    // far too often. The numbers are tested just outside their ranges, such as f0 and f25 around
    // F1 to F24.
    for (auto text :
         {"", "  ", "+ +", "f0", "f25", "f-1", "numpad10", "numpad", "vk", "vk70000", "ctrl+foo", "mouse1"})
        EXPECT_FALSE(parse_hotkey(text)) << text;
}

// The base class VoiceProgram is built first, then the tab is opened, and only then does the
// constructor body run. So the routing is synchronised when the registry already has a server to
// talk on.
struct TalkKeysTest : testing::Test, VoiceProgram {
    static constexpr KeyCode f8 = 0x77, f9 = 0x78;
    std::shared_ptr<Tab> tab = open_tab("tab");
    TalkKeysTest() {
        // The desktop's name changes when shortcuts are registered, as the GNOME test below shows.
        // Without this line, the results would depend on the desktop of the machine that runs the
        // tests.
        unsetenv("XDG_CURRENT_DESKTOP");
        sync_voice_routing(registry);
    }
    // The method at throws for a name that is not in the state, so a misspelled name fails the
    // test and does not pass as false.
    bool state(const char* name) { return ask("get-state").at(name); }
    // Returns the events that pages have received because of key presses.
    std::vector<std::string> news() {
        // The events stay in emitted, so the result grows during a test until the test clears
        // emitted itself. An action appears as its bare name, a whisper event as its channel
        // directly followed by its JSON.
        std::vector<std::string> lines;
        for (const IpcEvent& event : emitted)
            if (event.channel == "voice:on-hotkey-action")
                lines.push_back(text_at(event.args.at(0), "action"));
            else if (event.channel.starts_with("voice:on-whisper"))
                lines.push_back(event.channel + json_text(event.args.at(0)));
        return lines;
    }
};

TEST_F(TalkKeysTest, PushToTalkFollowsItsKeyAndThePages) {
    EXPECT_EQ(ask("configure-ptt", {{"enabled", true}, {"binding", "x"}}),
              (Json{{"backgroundCapable", true}}));
    press(0xa2);  // other held keys do not disturb push-to-talk
    press('X');
    EXPECT_TRUE(state("pttHeld"));
    release('X');
    EXPECT_FALSE(state("pttHeld"));
    // A page can hold push-to-talk without a key, and a press of an unrelated key must not end
    // that. The request takes a bare boolean: the object sent further down ends the hold, although
    // its field says true.
    ask("set-ptt-held", true);
    press(0xa2);
    EXPECT_TRUE(state("pttHeld"));
    ask("set-ptt-held", {{"held", true}});
    EXPECT_FALSE(state("pttHeld"));

    // X is still down when push-to-talk is switched off. The hold must end with the setting,
    // because the later release of X is no longer watched and could not end it.
    press('X');
    ask("configure-ptt", {{"enabled", false}, {"binding", "x"}});
    EXPECT_FALSE(state("pttHeld"));
    EXPECT_THAT(keyboard.watched, IsEmpty());
    // A binding that cannot be parsed leaves nothing to watch, not even the Ctrl that was
    // readable.
    ask("configure-ptt", {{"enabled", true}, {"binding", "ctrl+nonsense"}});
    EXPECT_THAT(keyboard.watched, IsEmpty());
}

TEST_F(TalkKeysTest, AltGrIsNoAlt) {
    // The right Alt key has both codes, unless it types characters like "@".
    constexpr KeyCode right_alt = 0xa5, real_alt = 0x12;
    // Right Alt alone does not complete Alt+Q. The general Alt code does, even though it arrives
    // after Q: the keys of this chord may go down in either order.
    ask("configure-ptt", {{"enabled", true}, {"binding", "alt+q"}});
    press(right_alt);
    press('Q');
    EXPECT_FALSE(state("pttHeld"));
    press(real_alt);
    EXPECT_TRUE(state("pttHeld"));
    for (KeyCode key : {KeyCode('Q'), right_alt, real_alt}) release(key);

    // After a whisper with Alt+F8, the rest of the sentence must not go to everybody.
    ask("configure-ptt", {{"enabled", true}, {"binding", "altright"}});
    // The right Alt key is push-to-talk by itself and also part of the whisper chord. When F8 goes
    // up, Alt is still down, but it has served the whisper and so must not start push-to-talk
    // until it is pressed anew.
    ask("configure-whisper-holds",
        {{"holds", {{{"id", "a"}, {"binding", "alt+f8"}, {"targetUids", {"bob"}}}}}});
    for (KeyCode key : {f8, real_alt, right_alt}) press(key);
    EXPECT_TRUE(state("whisperHeld"));
    release(f8);
    EXPECT_FALSE(state("pttHeld"));
}

// While the X server hangs, the program does not learn when the user releases a key. So it treats the
// push-to-talk key as released. But it continues a whisper: if the whisper ended, the whole channel would
// hear the user's next words.
TEST_F(TalkKeysTest, AHangingScreenEndsTheTalkKeyButNoWhisper) {
    ask("configure-ptt", {{"enabled", true}, {"binding", "x"}});
    ask("configure-whisper-holds", {{"holds", {{{"id", "a"}, {"binding", "f8"}, {"targetUids", {"bob"}}}}}});
    press('X');
    press(f8);
    // No key moves in this loop. When the hang ends, push-to-talk comes back by itself, because X
    // is still down. The call of run_for lets the program react before the state is read.
    for (bool hangs : {true, false}) {
        keyboard.hang(hangs);
        runtime.run_for(milliseconds(0));
        EXPECT_EQ(state("pttHeld"), !hangs);
        EXPECT_TRUE(state("whisperHeld"));
    }
}

// Targets are stored as the user configured them and are looked up among the clients of the server
// when the key goes down. Names that are blank or not online simply drop out.
TEST_F(TalkKeysTest, HoldWhispersWhileItsKeyIsPressed) {
    add_client(*tab, 2, "bob");
    add_client(*tab, 5, "eve");
    tab->session.channels.merge({{"cid", "7"}});
    // Of the three names in "friends" only bob is online, so the whisper reaches client 2 and
    // channel 7. In "direct", 0 is no client id and 70000 is more than the 65535 that fits into 16
    // bits, so just 5 remains.
    ask("configure-whisper-holds", {{"holds",
                                     {{{"id", "friends"},
                                       {"binding", "f8"},
                                       {"label", "Friends"},
                                       {"targetUids", {"bob", " ", "carol"}},
                                       {"targetChannelIds", {7}}},
                                      {{"id", "direct"}, {"binding", "f9"}, {"clientIds", {0, 5, 70000}}}}}});
    press(f8);
    EXPECT_TRUE(state("whisperHeld"));
    EXPECT_EQ(ask("get-state")["whisperTarget"], (Json{{"listId", "friends"},
                                                       {"label", "Friends"},
                                                       {"nickname", "Friends"},
                                                       {"userId", "u-2"},
                                                       {"clientIds", {2}},
                                                       {"channelIds", {7}}}));
    press(f9);  // the first key is still held, so the second key has no effect
    release(f9);
    EXPECT_EQ(ask("get-state")["whisperTarget"]["listId"], "friends");
    EXPECT_TRUE(state("whisperHeld"));
    // Muting must not forget the held key. Otherwise the user would talk to the whole channel
    // after unmuting, while still holding the whisper key.
    ask("set-muted", true);
    ask("set-muted", false);
    EXPECT_TRUE(state("whisperHeld")) << "a key that is still held means the same people";
    release(f8);
    EXPECT_FALSE(state("whisperHeld"));
    press(f9);
    EXPECT_EQ(ask("get-state")["whisperTarget"]["clientIds"], Json({5}));

    // The user removes the whisper's settings while they hold its key. The whisper ends.
    ask("configure-whisper-holds");
    EXPECT_FALSE(state("whisperHeld"));
    // Removing the settings ends the whisper quietly. The page gets no whisper error for it, and
    // none for the names that were dropped above.
    EXPECT_THAT(news(), IsEmpty());
}

TEST_F(TalkKeysTest, SeveralKeysAtOnceWhisperToOneAfterTheOther) {
    // The hold "same" has the same binding as "9" but comes later in the list. The expected texts
    // show "9" for F9, so the first hold with a binding wins.
    Json holds = Json::array();
    for (auto [id, binding] :
         {std::pair("8", "f8"), {"9", "f9"}, {"c", "ctrl+f8"}, {"t", "ctrl+f7"}, {"same", "f9"}})
        holds.push_back({{"id", id}, {"binding", binding}, {"targetUids", {"bob"}}});
    // F7 alone is push-to-talk and Ctrl+F7 is a whisper. In the last row, releasing Ctrl first
    // ends the whisper, and F7, still down, must not turn into push-to-talk. After F7 is pressed
    // anew it gives "p", and adding Ctrl then changes it to the whisper "t".
    ask("configure-ptt", {{"enabled", true}, {"binding", "f7"}});
    ask("configure-whisper-holds", {{"holds", holds}});
    const std::map<char, KeyCode> keys{{'C', 0xa2}, {'7', 0x76}, {'8', f8}, {'9', f9}};
    // In the first text, each letter is a key. The user presses the key, or releases it if they are holding
    // it. The second text shows the result of each step: the id of the active whisper, "p" for push-to-talk,
    // or "-" for neither.
    for (auto [order, heard] : {std::pair("8989", "889-"),
                                {"8998", "888-"},
                                // the user releases Ctrl first, and F8 alone does not start a whisper
                                {"C8C8", "-c--"},
                                {"C88C", "-c--"},
                                // pressing Ctrl does not change a whisper that has already begun
                                {"8CC8", "888-"},
                                {"98C98C", "999c--"},
                                // F8, F9 and Ctrl+F8 each start a whisper. The user holds F9 and F8, and then
                                // presses and releases Ctrl. Since then, F8 only counts as a part of Ctrl+F8.
                                // So it does not start its own whisper when the user releases F9.
                                {"98CC98", "9999--"},
                                {"C89C89", "-cc99-"},
                                {"C7C77C7", "-t--pt-"}}) {
        // Trace of "8989": F8 goes down and whispers to 8, F9 goes down and changes nothing, F8
        // goes up and the held F9 takes over, F9 goes up and nothing is left. That gives "889-".
        std::string states;
        std::set<char> down;
        for (char key : std::string_view(order)) {
            // The second member of insert's result is true when the key was not yet in the set. So
            // the first occurrence of a letter presses the key and the next one releases it.
            bool is_pressed = down.insert(key).second;
            is_pressed ? press(keys.at(key)) : release(keys.at(key));
            if (!is_pressed) down.erase(key);
            Json now = ask("get-state");
            // The whisper is asked about first, so a step in which both were held would show the
            // whisper's id.
            states += now["whisperHeld"] == true ? now["whisperTarget"]["listId"].get<std::string>()
                      : now["pttHeld"] == true   ? "p"
                                                 : "-";
        }
        EXPECT_EQ(states, heard) << order;
        // A row with an odd number of presses and releases for a key, such as the three C in the
        // last one, leaves it down. It must be released, or it would count as held for whatever
        // follows.
        for (char key : down) release(keys.at(key));
    }
}

TEST_F(TalkKeysTest, NothingIsSentToAllBetweenTwoWhispers) {
    for (auto [id, name] : {std::pair(2, "bob"), {5, "eve"}}) add_client(*tab, id, name);
    ask("configure-whisper-holds", {{"holds",
                                     {{{"id", "a"}, {"binding", "f8"}, {"targetUids", {"bob"}}},
                                      {{"id", "b"}, {"binding", "f9"}, {"targetUids", {"eve"}}}}}});
    // Counts voice packets by the client ids they are addressed to. A packet for the whole channel
    // would have no client ids and would show up under an empty list.
    std::map<std::vector<std::uint16_t>, int> heard;
    tab->outgoing.set_reader([&](Outgoing item) {
        if (auto* packet = std::get_if<VoicePacket>(&item)) ++heard[packet->targets.client_ids];
    });
    press(f8);
    ASSERT_TRUE(wait_until([&] { return !audio.open_inputs().empty(); }));
    std::jthread speaker([&](std::stop_token stop) {
        while (!stop.stop_requested()) speak(audio, tone(0.1, 0.5f));
    });
    // The new key goes down before the old one goes up, so at each moment at least one whisper key
    // is held. F8 is already down from above, which is why the first pair presses F9 and releases
    // F8. Speech runs on its own thread meanwhile, so the switches fall at arbitrary points of the
    // sound.
    for (auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
         std::chrono::steady_clock::now() < end;)
        for (auto [pressed, released] : {std::pair(f9, f8), {f8, f9}}) {
            press(pressed);
            release(released);
        }
    // The map is sorted by its keys, so {2} comes before {5}. A single packet without client ids,
    // or with both, would add a third entry and fail the match.
    EXPECT_THAT(heard, ElementsAre(testing::Key(ElementsAre(2)), testing::Key(ElementsAre(5))));
}

TEST_F(TalkKeysTest, AWhisperKeyReachesThePeopleThatAPluginHasChosenLast) {
    for (auto [id, name] : {std::pair(2, "bob"), {5, "eve"}, {6, "ann"}}) add_client(*tab, id, name);
    // With toChosen, the hold's own targets are joined by the latest choice made through
    // choose_target. Here that means bob with id 2, plus one more client.
    ask("configure-whisper-holds",
        {{"holds", {{{"id", "team"}, {"binding", "f8"}, {"targetUids", {"bob"}}, {"toChosen", true}}}}});
    // Reads the target after the key is up again. The state keeps the last whisper target, though
    // nobody is being whispered to any more.
    auto reached = [&] {
        press(f8);
        release(f8);
        return ask("get-state")["whisperTarget"]["clientIds"];
    };
    Scope first, second;
    // Each choice belongs to a scope. The second choice is the newer one, so client 6 is reached
    // and client 5 is not.
    voice.whispers.choose_target(first, {{"clientIds", {5}}});
    voice.whispers.choose_target(second, {{"clientIds", {6}}});
    EXPECT_EQ(reached(), Json({2, 6}));
    EXPECT_EQ(reached(), Json({2, 6})) << "though the user has whispered since";
    // The group of listeners is fixed when the key goes down. A plugin that chooses somebody else
    // during the whisper affects the next press, so the user does not suddenly speak to other
    // people in the middle of a sentence.
    press(f8);
    voice.whispers.choose_target(first, {{"clientIds", {5}}});
    EXPECT_EQ(ask("get-state")["whisperTarget"]["clientIds"], Json({2, 6})) << "those who hear the user now";
    release(f8);
    // When a scope ends, its choice goes with it and the remaining choice counts: {2, 5}. After
    // both scopes have ended, the hold's own target is all that is left.
    second.end();
    EXPECT_EQ(reached(), Json({2, 5}));
    first.end();
    EXPECT_EQ(reached(), Json({2}));
}

TEST_F(TalkKeysTest, WhileAKeyIsHeldThePagesKnowWhoHearsItNow) {
    // Feeds server notifications through the same parser and handler, so that clients and channels
    // change the way they do when the server reports them.
    auto hear = [&](std::string_view text) {
        for (const Command& command : parse_commands(text)) handle_notification(*tab, command);
    };
    auto told = [&] { return next_event("voice:on-state-changed")["whisperReaches"]; };
    hear("notifycliententerview clid=2 client_unique_identifier=bob");
    hear("notifychannelcreated cid=7 channel_name=Den");
    ask("configure-whisper-holds",
        {{"holds", {{{"id", "a"}, {"binding", "f8"}, {"targetUids", {"bob"}}, {"targetChannelIds", {7}}}}}});
    // The field whisperReaches is null while no whisper key is held. This differs from a whisper
    // that reaches nobody, which has two empty arrays.
    EXPECT_EQ(ask("get-state")["whisperReaches"], nullptr);
    press(f8);
    // The press has caused state events of its own. They are removed so that the next event told
    // about is the one for the deleted channel.
    emitted.clear();
    hear("notifychanneldeleted cid=7");
    EXPECT_EQ(told(), (Json{{"clientIds", {2}}, {"channelIds", Json::array()}}));
    hear("notifyclientleftview clid=2");
    EXPECT_EQ(told(), (Json{{"clientIds", Json::array()}, {"channelIds", Json::array()}}));
    // Bob has a new client id. His old one now belongs to another person.
    hear("notifycliententerview clid=2 client_unique_identifier=stranger");
    hear("notifycliententerview clid=9 client_unique_identifier=bob");
    EXPECT_EQ(told()["clientIds"], Json({9}));
    release(f8);
    EXPECT_EQ(ask("get-state")["whisperReaches"], nullptr);
}

TEST_F(TalkKeysTest, AWhisperToNobodyIsHeardByNobodyAndSaidOnceInAWhile) {
    // All variants keep the same id and key, so that the taps differ in their targets alone.
    auto configure = [&](Json hold) {
        hold.update({{"id", "a"}, {"binding", "f8"}});
        ask("configure-whisper-holds", {{"holds", {hold}}});
    };
    // A whisper without any listener still counts as held. If it did not, push-to-talk or an open
    // microphone would send the words to everybody.
    auto tap = [&] {
        press(f8);
        EXPECT_TRUE(state("whisperHeld")) << "or the whole channel would hear the user";
        release(f8);
        EXPECT_FALSE(state("whisperHeld"));
    };
    // Four taps give three messages. The second tap follows the first at once and stays silent.
    // After a pause of three seconds the next failure is reported again.
    configure({{"targetUids", {"carol"}}});
    tap();
    tap();
    runtime.run_for(seconds(3));
    configure({{"targetUids", Json::array()}});
    tap();
    runtime.run_for(seconds(3));
    // The limit applies to the configured targets, not to the people found: 300 entries are
    // refused for their number, although they all name the same person, who is not even online.
    configure({{"targetUids", std::vector<std::string>(300, "carol")}});
    tap();
    EXPECT_THAT(
        news(),
        ElementsAre(
            R"(voice:on-whisper-error{"code":"targets_unresolved","message":"Whisper-Ziele sind auf diesem Server nicht erreichbar","targetCount":1,"words":{"key":"failure.whisperNobodyOn","values":{"server":"tab.example.org"}}})",
            R"(voice:on-whisper-error{"code":"list_empty","message":"Whisperliste ist leer","targetCount":0,"words":{"key":"failure.whisperEmpty","values":{}}})",
            testing::HasSubstr("höchstens 255")));
}

TEST_F(TalkKeysTest, PagesWhisperToTheChosenTarget) {
    add_client(*tab, 42, "ida");
    // Holding does nothing before a target is chosen, and choosing a target does not start the
    // whisper. Both steps are needed, in the order start-whisper and then set-whisper-held.
    ask("set-whisper-held", true);
    EXPECT_FALSE(state("whisperHeld"));
    EXPECT_EQ(ask("start-whisper", {{"userId", "u-42"}}), (Json{{"userId", "u-42"}}));
    EXPECT_FALSE(state("whisperHeld"));
    ask("set-whisper-held", true);
    EXPECT_TRUE(state("whisperHeld"));
    EXPECT_THAT(news(), IsEmpty());
    ask("set-whisper-held", false);
    EXPECT_FALSE(state("whisperHeld"));
    // Each of these targets resolves to nobody and must give exactly one error. The id 65543 is
    // 65536 + 7: if it were cut to 16 bits, the whisper would reach client 7, a person nobody
    // chose. The last target is not even an object. The three seconds between them keep the second
    // and third error from being held back as repetitions.
    for (Json target : {Json{{"clientIds", {0, -3, 2.5, 65543}}}, Json{{"userId", "u-x"}}, Json("text")}) {
        ask("start-whisper", target);
        ask("set-whisper-held", true);
        runtime.run_for(seconds(3));
    }
    EXPECT_EQ(news().size(), 3u);
}

TEST_F(TalkKeysTest, ActionsAndTargetsEndWithTheirOwner) {
    Scope guest;
    std::vector<std::string> pressed;
    const Json mute{{{"id", "mute"}, {"binding", "f8"}}}, jump{{{"id", "jump"}, {"binding", "f9"}}};
    ask("configure-hotkey-actions", {{"actions", mute}});
    // The page's actions and the guest's are kept side by side, so configuring one set does not
    // replace the other. The guest's callback hears of F9 even while one of our windows is in
    // front, and it hears nothing of F8, which belongs to the page.
    voice.keys.configure_actions(guest, jump, [&](auto& id) { pressed.push_back(id); });
    keyboard.own_window_in_front = true;
    voice.keys.page_in_front = "main";
    press(f9);
    press(f8);
    EXPECT_THAT(pressed, ElementsAre("jump"));

    auto shown_target = [&] { return next_event("voice:on-state-changed")["whisperTarget"]["clientIds"]; };
    ask("start-whisper", {{"clientIds", {5}}});
    emitted.clear();
    voice.whispers.choose_target(guest, {{"clientIds", {7}}});
    EXPECT_EQ(shown_target(), Json({7}));
    // Ending the scope takes back both things the guest has set. The page's target 5 becomes
    // visible again under the guest's 7, and F9 is no longer watched, which leaves F8.
    guest.end();
    EXPECT_EQ(shown_target(), Json({5}));
    EXPECT_THAT(keyboard.watched, ElementsAre(f8));
}

TEST_F(TalkKeysTest, AWhisperListIsOfItsServerAndHoldsAgainWhenTheMicrophoneComesBack) {
    // Gives the client ids of the whisper list of one server, or "everybody" if that server has
    // none. An empty array is different: a list exists, but at present it reaches nobody.
    auto list = [&](std::string_view server = "tab") -> Json {
        for (const Json& each : ask("get-state")["whisperLists"])
            if (each["connectionId"] == server) return each["clientIds"];
        return "everybody";
    };
    add_client(*tab, 2, "bob");
    EXPECT_EQ(list(), "everybody");
    ask("set-whisper-list", {{"clientIds", {2}}});
    EXPECT_EQ(list(), Json({2}));
    ask("set-muted", true);
    ask("set-muted", false);
    EXPECT_EQ(list(), Json({2}));

    // After a new login Bob has another client id. Until Bob has reconnected, nobody hears the user.
    tab->session.clients.clear();
    add_client(*tab, 2, "stranger");
    EXPECT_EQ(list(), Json::array());
    add_client(*tab, 9, "bob");
    EXPECT_EQ(list(), Json({9}));

    // One more than the limit of 255 is refused with a message, even though the ids are all the
    // same. The list that was set before stays in force.
    EXPECT_THAT(ask("set-whisper-list", {{"clientIds", std::vector<int>(256, 9)}}).get<std::string>(),
                testing::HasSubstr("höchstens 255"));
    EXPECT_EQ(list(), Json({9}));

    // The whisper list of the first server contains the client id 9. Now the user talks on another server,
    // where this id belongs to somebody else. The whisper list must not apply there.
    auto other = open_tab("other");
    add_client(*other, 9, "stranger");
    registry.active = "other";
    ask("set-muted", false);
    EXPECT_EQ(registry.transmit, "other");
    EXPECT_EQ(list("other"), "everybody");
    // A list can be set for a server other than the one the user is talking on. It takes effect
    // there and leaves the current server alone.
    ask("set-whisper-list", {{"connectionId", "tab"}, {"clientIds", {2, 9}}});
    EXPECT_EQ(list("other"), "everybody");
    EXPECT_EQ(list(), Json({2, 9}));

    std::vector<VoicePacket> sent;
    tab->outgoing.set_reader([&](Outgoing item) {
        if (auto* packet = std::get_if<VoicePacket>(&item)) sent.push_back(std::move(*packet));
    });
    // With the other server closed, unmuting moves the transmission back to the first one, whose
    // list must then apply to real voice packets and not just to the reported state.
    close_tab(registry, "other");
    ask("set-muted", false);
    EXPECT_EQ(registry.transmit, "tab");
    ASSERT_TRUE(wait_until([&] { return !audio.open_inputs().empty(); }));
    speak(audio, tone(0.3, 0.5f));
    // The program's own work runs only when the runtime gets a turn, so each check of the
    // condition gives it one. Otherwise the wait could end without any packets.
    ASSERT_TRUE(wait_until([&] {
        runtime.run_for(milliseconds(0));
        return sent.size() > 3;
    }));
    for (auto& packet : sent) EXPECT_EQ(packet.targets.client_ids, (std::vector<std::uint16_t>{2, 9}));
}

// Client ids and channel ids may change between two logins, so a stored list has to be matched
// again. For the channel, the name it had when last seen decides whether the id still means the
// same channel.
TEST_F(TalkKeysTest, AWhisperListHoldsAtTheNextStart) {
    tab->session.channels.merge({{"cid", "5"}, {"channel_name", "Officers"}});
    add_client(*tab, 2, "bob");
    ask("set-whisper-list", {{"clientIds", {2}}, {"channelIds", {5}}});
    const WhisperTargets both{.channel_ids = {5}, .client_ids = {2}}, only_bob{.client_ids = {2}};
    // Imitates a new start: new settings are read from the same folder, and a new registry and a
    // new Whispers object follow the same tab after a new login. The program must run first, since
    // the list has to be stored before a second Settings object can load it.
    auto next_start = [&] {
        runtime.run_for(seconds(1));
        Settings stored(runtime, folder.path);
        TabRegistry next(runtime, events, stored);
        next.tabs = {tab};
        tab->begin_login();
        Whispers whispers(next, voice.engine);
        whispers.follow_tabs();
        return whispers.list(*tab);
    };
    EXPECT_EQ(next_start(), both);
    // This rename arrives as a notification while the program is connected, so the stored name
    // follows it to "Captains". The change to "Guests" below is made directly in the session, as
    // if it had happened while the user was away, and so the channel is dropped and bob alone
    // remains.
    for (auto& command : parse_commands("notifychanneledited cid=5 channel_name=Captains"))
        handle_notification(*tab, command);
    EXPECT_EQ(voice.whispers.list(*tab), both);
    EXPECT_EQ(next_start(), both) << "the channel was renamed while the user was there";
    tab->session.channels.set(5, "channel_name", "Guests");
    EXPECT_EQ(next_start(), only_bob) << "a channel with another name was not meant";
    // An empty list means no list at all, so the next start has nothing to restore, not a list
    // that reaches nobody.
    ask("set-whisper-list", {{"clientIds", Json::array()}});
    EXPECT_EQ(next_start(), std::nullopt);
}

TEST_F(TalkKeysTest, AWhisperKeysChannelsAreThoseOfItsServer) {
    for (auto& each : {tab, open_tab("other")}) each->session.channels.merge({{"cid", "7"}});
    tab->session.server_uid = "home";
    add_client(*tab, 2, "bob");
    // A channel id has a meaning on its own server only, and both servers here have a channel 7.
    // The hold "a" was made for "elsewhere", so its channel is left out on "home", while bob is
    // still found by his unique id. The hold "b" names this server and keeps its channel.
    ask("configure-whisper-holds",
        {{"holds",
          {{{"id", "a"},
            {"binding", "f8"},
            {"server", "elsewhere"},
            {"targetUids", {"bob"}},
            {"targetChannelIds", {7}}},
           {{"id", "b"}, {"binding", "f9"}, {"server", "home"}, {"targetChannelIds", {7}}}}}});
    auto reached = [&](KeyCode key) {
        press(key);
        Json target = ask("get-state")["whisperTarget"];
        release(key);
        return Json{target["clientIds"], target["channelIds"]};
    };
    EXPECT_EQ(reached(f8), (Json{Json({2}), Json::array()}));
    EXPECT_EQ(reached(f9), (Json{Json::array(), Json({7})}));
}

TEST_F(TalkKeysTest, PagesPassOnKeysThatOnlyTheySee) {
    // The program cannot watch the keyboard as a whole here, so the pages report held bindings by
    // id. Push-to-talk has the fixed id "push-to-talk", and a whisper uses the id of its hold.
    keyboard.sees_all = false;
    EXPECT_EQ(ask("configure-ptt", {{"enabled", true}, {"binding", "f8"}})["backgroundCapable"], false);
    ask("configure-whisper-holds", {{"holds", {{{"id", "a"}, {"binding", "f9"}, {"targetUids", {"bob"}}}}}});
    // Each report replaces the previous one of the same page, and a binding counts as held while
    // at least one page reports it. When "main" withdraws its report, "a" ends, but push-to-talk
    // goes on because "settings" still holds it.
    ask("set-held-keys", {{"held", {"push-to-talk", "a"}}}, "main");
    ask("set-held-keys", {{"held", {"push-to-talk"}}}, "settings");
    EXPECT_TRUE(state("pttHeld") && state("whisperHeld"));
    ask("set-held-keys", nullptr, "main");
    EXPECT_TRUE(state("pttHeld"));
    EXPECT_FALSE(state("whisperHeld"));
    ask("set-held-keys", nullptr, "settings");
    EXPECT_FALSE(state("pttHeld"));

    // A report expires unless the page repeats it. One second after a report the key still counts
    // as held, and after two seconds without a new one it does not. Pages must therefore repeat
    // their report about once a second.
    for (int i = 0; i < 4; ++i) {
        ask("set-held-keys", {{"held", {"push-to-talk"}}}, "main");
        runtime.run_for(seconds(1));
        EXPECT_TRUE(state("pttHeld"));
    }
    runtime.run_for(seconds(1));
    EXPECT_FALSE(state("pttHeld")) << "the page hangs";

    // From here on, the reports of a page are tied to this scope, so a page that crashes releases
    // its keys without waiting for the timeout.
    Scope page;
    router.set_page_scope([&](auto&) { return page; });
    ask("set-held-keys", {{"held", {"push-to-talk"}}}, "main");
    EXPECT_TRUE(state("pttHeld"));
    page.end();  // the page has crashed
    EXPECT_FALSE(state("pttHeld"));
}

TEST_F(TalkKeysTest, NobodyElseHearsAWhisperWhoseKeyIsLostFromSight) {
    keyboard.sees_all = false;
    ask("configure-whisper-holds", {{"holds", {{{"id", "a"}, {"binding", "f9"}, {"targetUids", {"bob"}}}}}});
    Scope page;
    router.set_page_scope([&](auto&) { return page; });
    // Four ways in which a page's whisper key can end. Only the first is a real release. In the
    // others the user may still be holding the key and speaking, so the microphone is muted. The
    // last entry ends the scope that the earlier reports depend on, so it has to stay last.
    const std::function<void()> ends[] = {
        [&] { ask("set-held-keys", {{"held", Json::array()}}, "main"); },
        [&] { ask("set-held-keys", {{"held", Json::array()}, {"isLost", true}}, "main"); },
        [&] { runtime.run_for(seconds(2)); },  // the page hangs, so it no longer reports the held key
        [&] { page.end(); }};
    for (bool is_lost = false; auto& end : ends) {
        // The previous round may have muted the microphone. Without this line, the check for
        // muting would pass even if the current round did nothing.
        ask("set-muted", false);
        ask("set-held-keys", {{"held", {"a"}}}, "main");
        EXPECT_TRUE(state("whisperHeld"));
        end();
        EXPECT_FALSE(state("whisperHeld"));
        EXPECT_EQ(state("muted"), is_lost);
        is_lost = true;
    }
}

TEST_F(TalkKeysTest, AWhisperIsNotForAllWhenItsKeyGetsAnotherMeaning) {
    auto hold = [](const char* id, const char* binding) {
        return Json{{"id", id}, {"binding", binding}, {"targetUids", {"bob"}}};
    };
    // The user holds F9 while the settings change. If "a" keeps F9, the whisper belongs to the
    // same key as before and the microphone stays open. If "a" moves to F7 or disappears, F9 means
    // nothing any more while the user may still be speaking, so the microphone is muted.
    for (auto& [changed, is_muted] : std::vector<std::pair<Json, bool>>{
             {{hold("a", "f9"), hold("b", "f7")}, false}, {{hold("a", "f7")}, true}, {Json::array(), true}}) {
        ask("configure-whisper-holds", {{"holds", {hold("a", "f9")}}});
        ask("set-muted", false);
        press(f9);
        EXPECT_TRUE(state("whisperHeld"));
        ask("configure-whisper-holds", {{"holds", changed}});
        EXPECT_EQ(state("muted"), is_muted) << changed;
        release(f9);
    }
    ask("configure-whisper-holds", {{"holds", {hold("a", "f9")}}});
    ask("set-muted", false);
    press(f9);
    // Choosing a key takes the bindings out of use for a while, which would end the whisper under
    // the user's finger. It is treated like a lost key.
    ask("choose-key", {{"isChoosing", true}});  // the user still holds the whisper key
    EXPECT_TRUE(state("muted"));
}

TEST_F(TalkKeysTest, TheDesktopWatchesKeysForUsWhereTheUserWantsIt) {
    keyboard.sees_all = false;
    keyboard.own_window_in_front = true;
    voice.keys.page_in_front = "main";
    // Plays the desktop's answer. An empty optional means that the desktop offers no shortcuts,
    // while a default DesktopShortcuts means that it does, but has assigned no keys yet.
    auto tell = [&](std::optional<DesktopShortcuts> now) {
        keyboard.tell_shortcuts(std::move(now));
        runtime.run_for(milliseconds(0));
    };
    auto works_in_background = [&] {
        return ask("configure-ptt", {{"enabled", true}, {"binding", "ctrl+f8"}})["backgroundCapable"];
    };
    ask("configure-hotkey-actions", {{"actions", {{{"id", "next-server"}, {"binding", "mouse4"}}}}});
    EXPECT_EQ(works_in_background(), false);
    EXPECT_THAT(keyboard.shortcuts, IsEmpty());
    EXPECT_EQ(ask("get-state")["desktopShortcuts"], nullptr);

    tell(DesktopShortcuts{});
    // Support by the desktop is not enough: shortcuts are registered once the user has enabled
    // them. The mouse button cannot be suggested as a shortcut, so its wish is empty, but the
    // action is still registered so that the desktop can give it a key.
    ask("use-desktop-shortcuts", {{"enabled", true}});
    ASSERT_EQ(keyboard.shortcuts.size(), 2u);
    EXPECT_EQ(keyboard.shortcuts[0].wish, "CTRL+F8");
    EXPECT_EQ(keyboard.shortcuts[1].wish, "");
    EXPECT_EQ(works_in_background(), false);
    // The desktop has the last word. The program wished for Ctrl+F8 and gets F8, and get-state
    // reports the assigned key. Only now does push-to-talk work in the background; the
    // registration alone did not suffice.
    const std::map<std::string, std::string> keys{{"push-to-talk", "F8"}, {"next-server", "F9"}};
    tell(DesktopShortcuts{.keys = keys});
    EXPECT_EQ(works_in_background(), true);
    EXPECT_EQ(ask("get-state")["desktopShortcuts"], Json(keys));

    // The desktop reports the shortcuts that are down as one set, from which the program derives
    // holds and actions. The action fires although one of our windows is in front.
    tell(DesktopShortcuts{.keys = keys, .pressed = {"push-to-talk", "next-server"}});
    EXPECT_TRUE(state("pttHeld"));
    EXPECT_THAT(news(), ElementsAre("next-server"));
    // The empty braces make an empty optional here. With the desktop's support gone, no release
    // would ever be reported, so the hold ends at once.
    tell({});
    EXPECT_FALSE(state("pttHeld"));

    // While the user chooses a new key, the program switches its desktop shortcuts off. Otherwise the page
    // would not get every key.
    tell(DesktopShortcuts{.keys = keys});
    Scope page;
    router.set_page_scope([&](auto&) { return page; });
    ask("choose-key", {{"isChoosing", true}});
    EXPECT_THAT(keyboard.shortcuts, IsEmpty());
    // The desktop answers the program's own withdrawal with an empty set. The keys shown to the
    // user must not vanish because of that.
    tell(DesktopShortcuts{});
    EXPECT_EQ(ask("get-state")["desktopShortcuts"], Json(keys));
    ask("choose-key", {{"isChoosing", false}});
    EXPECT_EQ(keyboard.shortcuts.size(), 2u);
    // A page that closes while a key is being chosen cannot send the end of the choice. The end of
    // its scope does it instead and brings back both shortcuts.
    ask("choose-key", {{"isChoosing", true}});
    page.end();
    EXPECT_EQ(keyboard.shortcuts.size(), 2u);
}

// GNOME would ask the user at each start about keys that were missing in a list in the meantime.
TEST_F(TalkKeysTest, GnomeAlwaysGetsTheKeysOfPluginsWithTheOthers) {
    setenv("XDG_CURRENT_DESKTOP", "GNOME", true);
    keyboard.sees_all = false;
    Scope plugin;
    ask("configure-ptt", {{"enabled", true}, {"binding", "f8"}});
    ask("use-desktop-shortcuts", {{"enabled", true}});
    // At the start, the registration is delayed so that plugins can add their keys. After eight
    // seconds in all nothing has been sent, and after fourteen both shortcuts go out in one list.
    runtime.run_for(seconds(4));
    voice.keys.configure_actions(plugin, {{{"id", "bell"}, {"binding", "f9"}}}, [](auto&) {});
    runtime.run_for(seconds(4));
    EXPECT_THAT(keyboard.shortcuts, IsEmpty());
    runtime.run_for(seconds(6));
    EXPECT_EQ(keyboard.shortcuts.size(), 2u);

    ask("use-desktop-shortcuts", {{"enabled", false}});
    EXPECT_THAT(keyboard.shortcuts, IsEmpty());
    // After the start phase there is no delay: a user who switches the setting on gets the full
    // list registered immediately.
    ask("use-desktop-shortcuts", {{"enabled", true}});  // the user waits for the desktop's question
    EXPECT_EQ(keyboard.shortcuts.size(), 2u);

    // The order matters. The plugin withdraws its action after the program has ended, and this
    // must not send the desktop a shorter list that lacks the plugin's key.
    runtime.scope.end();  // the program ends, and then its plugins
    plugin.end();
    EXPECT_EQ(keyboard.shortcuts.size(), 2u);
    // The environment belongs to the whole process, so the name must not stay behind for other
    // tests.
    unsetenv("XDG_CURRENT_DESKTOP");
}

TEST_F(TalkKeysTest, AWhisperIsNotForAllWhenTheDesktopForgetsItsKey) {
    keyboard.sees_all = false;
    ask("configure-whisper-holds", {{"holds", {{{"id", "a"}, {"binding", "f9"}, {"targetUids", {"b"}}}}}});
    // Both values have the same assigned keys and differ in what is pressed. Going from held to
    // free is therefore a plain release, the one case of the three after which the microphone
    // stays open.
    const DesktopShortcuts free{.keys = {{"a", "F9"}}}, held{.keys = free.keys, .pressed = {"a"}};
    // Three events end a whisper: the user releases the key, the desktop registers all shortcuts again
    // because a plugin wants one, or the desktop no longer supports shortcuts.
    for (auto [next, is_muted] :
         {std::pair(std::optional(free), false), {DesktopShortcuts{}, true}, {std::nullopt, true}}) {
        ask("set-muted", false);
        keyboard.tell_shortcuts(held);
        runtime.run_for(milliseconds(0));
        EXPECT_TRUE(state("whisperHeld"));
        keyboard.tell_shortcuts(next);
        runtime.run_for(milliseconds(0));
        EXPECT_FALSE(state("whisperHeld"));
        EXPECT_EQ(state("muted"), is_muted);
    }
}

TEST_F(TalkKeysTest, ActionsLeaveTheKeyboardToOurOwnWindows) {
    // The unreadable binding "?!" is left out without harming the two actions before it.
    ask("configure-hotkey-actions", {{"actions",
                                      {{{"id", "mute"}, {"binding", "f8"}},
                                       {{"id", "away"}, {"binding", "mouse4"}},
                                       {{"id", "bad"}, {"binding", "?!"}}}}});
    // An action fires once when its key goes down. Pressing another key meanwhile, or releasing
    // the first, does not fire it again.
    press(f8);
    press('A');
    release(f8);
    EXPECT_THAT(news(), ElementsAre("mute"));
    keyboard.own_window_in_front = true;
    voice.keys.page_in_front = "main";
    // With one of our pages in front, the page handles keyboard keys itself, and acting here too
    // would do the work twice. Mouse buttons are different: code 0x05, which is mouse4, still
    // fires.
    press(f8);
    EXPECT_EQ(news().size(), 1u);
    press(0x05);
    EXPECT_EQ(news().back(), "away");
    release(f8);
    Scope page;
    router.set_page_scope([&](auto&) { return page; });
    auto fires = [&] {
        emitted.clear();
        press(f8);
        release(f8);
        return !news().empty();
    };
    EXPECT_FALSE(fires());
    // A page can hand the key focus to an embedded frame and then no longer sees the keys, so the
    // program has to act for it. This counts only for the page in front, which is "main" and not
    // "settings".
    ask("set-key-focus", {{"isInFrame", true}}, "settings");
    EXPECT_FALSE(fires());
    ask("set-key-focus", {{"isInFrame", true}}, "main");
    EXPECT_TRUE(fires()) << "the video in its frame hears them";
    ask("set-key-focus", {{"isInFrame", false}}, "main");
    EXPECT_FALSE(fires());
    ask("set-key-focus", {{"isInFrame", true}}, "main");
    // The report about the frame is bound to the page's scope. If it outlived the page, keys would
    // later fire although a page of ours handles them.
    page.end();
    EXPECT_FALSE(fires());
    voice.keys.page_in_front = "";  // a plugin's window or a dialog has the focus, and none of our pages
    EXPECT_TRUE(fires());

    // Ctrl+F8 switches the sound, F8 the microphone. Pressing Ctrl+F8 must not open the microphone.
    ask("configure-hotkey-actions",
        {{"actions",
          {{{"id", "microphone"}, {"binding", "f8"}}, {{"id", "sound"}, {"binding", "ctrl+f8"}}}}});
    // Ctrl+F8 contains F8, and the longer chord wins. When Ctrl goes up first, F8 is still down,
    // but it must not now count as a press of F8 alone. So there is exactly one event.
    emitted.clear();
    press(0xa2);
    press(f8);
    release(0xa2);
    EXPECT_THAT(news(), ElementsAre("sound"));
}

TEST_F(TalkKeysTest, KeysThatMuteDoNotWaitForThePage) {
    Json actions = Json::array();
    for (auto [id, binding] :
         {std::pair("microphone-mute", "f7"), {"microphone-toggle", "f8"}, {"sound-toggle", "f9"}})
        actions.push_back({{"id", id}, {"binding", binding}});
    ask("configure-hotkey-actions", {{"actions", actions}});
    int expected = 0;
    // This page never answers, because the callback is ignored and only the question is counted.
    // The microphone must close all the same.
    voice.sound_keys.ask_page = [&](auto&, auto) { ++expected; };
    // Each round starts with sound and microphone on. The program carries out the change itself
    // and marks the event with isDone, so that the page does not toggle a second time. F9 switches
    // off the sound and the microphone together.
    for (KeyCode key : {KeyCode(0x76), f8, f9}) {
        ask("set-deafened", false);
        ask("set-muted", false);
        press(key);
        release(key);
        EXPECT_TRUE(state("muted")) << key;
        EXPECT_EQ(state("deafened"), key == f9);
        EXPECT_EQ(next_event("voice:on-hotkey-action")["isDone"], true);
    }
    // The sound is already off, so this press would switch it on again. Opening is left to the
    // page: the event has isDone false and the state does not change. With this press the page has
    // been asked four times.
    press(f9);
    EXPECT_TRUE(state("deafened")) << "the rest is the page's";
    EXPECT_EQ(next_event("voice:on-hotkey-action")["isDone"], false);
    EXPECT_EQ(expected, 4);
}

// Simulates the page in the focused window. The page and the backend both get each key press. If the page
// hangs, it handles the key press later.
struct PageInFront : TalkKeysTest {
    // Set this before the key press. It decides at that moment whether the page's answer and its
    // own handling of the key run at once or are put into waiting.
    bool hangs = false;
    std::vector<std::function<void()>> waiting;
    PageInFront() {
        ask("configure-hotkey-actions", {{"actions",
                                          {{{"id", "microphone-toggle"}, {"binding", "f8"}},
                                           {{"id", "sound-toggle"}, {"binding", "f9"}}}}});
        keyboard.own_window_in_front = true;
        voice.keys.page_in_front = "main";
        // The program asks the page for a sign of life by passing a callback. A page that hangs
        // keeps the callback unanswered in waiting.
        voice.sound_keys.ask_page = [&](auto&, auto answered) {
            hangs ? waiting.push_back(answered) : answered();
        };
    }
    // The short sleep gives successive presses different times in milliseconds, since the program
    // compares them to tell which came first. The time is taken before the press and copied into
    // come_to_it, so a page that handles the key late still reports when it was really pressed.
    void press_here(KeyCode key) {
        std::this_thread::sleep_for(milliseconds(2));
        const auto action = key == f8 ? "microphone-toggle" : "sound-toggle";
        const auto time = unix_milliseconds();
        auto come_to_it = [=, this] { ask("press-sound-key", {{"action", action}, {"time", time}}); };
        press(key);
        release(key);
        hangs ? waiting.push_back(come_to_it) : come_to_it();
    }
    // Works off everything in the order in which it arrived. The list is emptied before the loop
    // starts, so an entry that adds to waiting cannot disturb the iteration.
    void wake() {
        hangs = false;
        for (auto& each : std::exchange(waiting, {})) each();
    }
};

TEST_F(PageInFront, CannotKeepTheMicrophoneOpenByHanging) {
    ask("set-muted", false);
    press_here(f8);
    EXPECT_TRUE(state("muted"));
    press_here(f8);
    runtime.run_for(seconds(2));
    EXPECT_FALSE(state("muted")) << "a page that is alive decides alone";

    // A page that does not answer gets SoundKeys::patience before the program mutes in its place.
    // After that it is known to hang, so the F9 press below takes effect without another wait.
    // When it wakes, it reports three old presses, and none of them may toggle again what has
    // already been done.
    hangs = true;
    press_here(f8);
    EXPECT_FALSE(state("muted")) << "it may only be busy";
    runtime.run_for(SoundKeys::patience);
    EXPECT_TRUE(state("muted"));
    press_here(f8);  // while a page hangs, its keys can mute the microphone, but not open it
    EXPECT_TRUE(state("muted"));
    press_here(f9);
    EXPECT_TRUE(state("deafened"));
    wake();
    EXPECT_TRUE(state("muted") && state("deafened")) << "what it comes to late is done";
    press_here(f9);
    EXPECT_FALSE(state("deafened")) << "and the next key counts";
}

TEST_F(PageInFront, OpensNothingForAKeyBeforeTheLastOne) {
    hangs = true;
    ask("set-muted", true);
    press_here(f8);  // the user wants to open the microphone, but the page hangs
    runtime.run_for(seconds(1));
    EXPECT_TRUE(state("muted"));
    // The user has gone to another window and muted the microphone there with F7. The page then
    // wakes with the older F8 press, which was meant to open it. The later wish of the user wins.
    keyboard.own_window_in_front = false;
    ask("configure-hotkey-actions", {{"actions", {{{"id", "microphone-mute"}, {"binding", "f7"}}}}});
    press(0x76);
    wake();
    EXPECT_TRUE(state("muted"));
    // One millisecond is added so that the press counts as newer than the last key, even when both
    // fall into the same millisecond. The report with 4000 subtracted is older than the mute
    // before it and is ignored.
    ask("press-sound-key", {{"action", "microphone-open"}, {"time", unix_milliseconds() + 1}});
    EXPECT_FALSE(state("muted"));
    ask("press-sound-key", {{"action", "microphone-mute"}, {"time", unix_milliseconds() + 1}});
    ask("press-sound-key", {{"action", "microphone-open"}, {"time", unix_milliseconds() - 4000}});
    EXPECT_TRUE(state("muted")) << "this key was pressed before the last one";
}

// The user presses the microphone key while the page hangs. The page gets this key press late, and reports it
// with the current time, as if it were new. This must not open the microphone.
TEST_F(PageInFront, OpensNothingForAKeyThatReachesItLate) {
    ask("set-muted", false);
    hangs = true;
    press(f8);
    release(f8);
    runtime.run_for(SoundKeys::patience);
    EXPECT_TRUE(state("muted"));
    // Only the answers are given here, so the page is alive again but has not yet handled F8. Its
    // next report is taken to be that old press, which the program has already carried out by
    // muting. The report after that one is a new press and opens the microphone.
    for (auto& answered : std::exchange(waiting, {})) answered();
    auto come_to_it = [&] {
        std::this_thread::sleep_for(milliseconds(2));
        ask("press-sound-key", {{"action", "microphone-toggle"}, {"time", unix_milliseconds()}});
    };
    come_to_it();
    EXPECT_TRUE(state("muted"));
    wake();
    come_to_it();
    EXPECT_FALSE(state("muted")) << "and the next key counts";

    // The page has crashed and will never handle the first key. So the program must act on the next key.
    hangs = true;
    press(f8);
    release(f8);
    runtime.run_for(SoundKeys::patience);
    EXPECT_TRUE(state("muted"));
    // A page that starts anew owes no report for presses from before. Without this call, the next
    // press would be taken for the lost one and swallowed.
    voice.sound_keys.begin_page("main");
    come_to_it();
    EXPECT_FALSE(state("muted"));

    // The user presses F8 to open the microphone. Before the page handles F8, they press another key to mute
    // the microphone. So it must stay muted.
    ask("set-muted", true);
    press(f8);
    std::this_thread::sleep_for(milliseconds(2));
    // The report that follows carries a time later than this mute, so comparing times alone would
    // open the microphone. The program has to remember that F8 itself went down before the mute.
    voice.sound_keys.close_at_once("microphone-mute");
    come_to_it();
    EXPECT_TRUE(state("muted"));
}

// The page has ignored an earlier press of F8, for example because the user also held Shift. This must not
// matter when the user later clicks the microphone button: the microphone must open.
TEST_F(PageInFront, OpensTheMicrophoneForAClickAfterAKeyThatItHasPassedOver) {
    ask("set-muted", true);
    press(f8);
    release(f8);
    std::this_thread::sleep_for(milliseconds(2));
    voice.sound_keys.close_at_once("microphone-mute");
    std::this_thread::sleep_for(milliseconds(2));
    // The report is marked as a click, so it is not matched with the F8 press that the page never
    // reported. Without isClick it would look just like the late key in the test above and would
    // be ignored.
    ask("press-sound-key",
        {{"action", "microphone-toggle"}, {"time", unix_milliseconds()}, {"isClick", true}});
    EXPECT_FALSE(state("muted"));
}

TEST_F(PageInFront, OpensNothingForTheSecondOfTwoKeysThatWaitedLong) {
    ask("set-muted", true);
    // Two toggles that start from muted should end at muted. If just the older report were dropped
    // for its age, the second would act alone and open the microphone.
    for (auto ago : {3500, 1500})
        ask("press-sound-key", {{"action", "microphone-toggle"}, {"time", unix_milliseconds() - ago}});
    EXPECT_TRUE(state("muted"));
}

TEST_F(PageInFront, ClosesTheMicrophoneWhateverTheClockSays) {
    keyboard.own_window_in_front = false;
    ask("set-muted", false);
    press(f8);
    EXPECT_TRUE(state("muted"));
    ask("set-muted", false);
    const auto an_hour = 3'600'000;  // the clock was set back by an hour before the next key press
    // By its time, this press lies long before the last one. Such a report may not open the
    // microphone, but it may close it, because muting by mistake does less harm than staying open.
    ask("press-sound-key", {{"action", "microphone-toggle"}, {"time", unix_milliseconds() - an_hour}});
    EXPECT_TRUE(state("muted"));
}

TEST_F(PageInFront, WritesWithKeysThatCloseTheMicrophoneElsewhere) {
    // The page says that the key of this action currently writes text. So the press of F8 in our
    // own window is not a command, and even a page that hangs does not make the program mute on
    // its behalf.
    ask("set-key-focus", {{"written", {"microphone-toggle"}}});
    hangs = true;
    ask("set-muted", false);
    press(f8);
    runtime.run_for(seconds(1));
    EXPECT_FALSE(state("muted"));
}

}  // namespace
}  // namespace kq
