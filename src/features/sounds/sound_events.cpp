/*
 * Works out which file of a sound pack belongs to which event. The text of `settings.ini` is split
 * into entries, whose keys become event names through the table `event_keys` and whose values
 * yield file names. Events still without a sound then get one from a related event, from the
 * fallback list or from files named after events, in this order, and none of these steps replaces
 * a sound found earlier. The unwanted sound is removed last. The functions share no state but the
 * constant tables.
 */
#include "features/sounds/sound_events.h"

#include <QString>
#include <array>

#include "base/text.h"
#include "features/content/pack_files.h"

namespace kq {
namespace {

// Several keys may lead to one event, as CHANNEL_MOVED_BY_YOU and CHANNEL_MOVED_BY_OTHER do to
// "channel.moved". The table is searched from the top, so if a key were repeated with another
// event, the first row would win.
constexpr std::pair<std::string_view, std::string_view> event_keys[] = {
    {"CONNECTION_CONNECTED", "connection.connected"},
    {"CONNECTION_DISCONNECTED", "connection.disconnected"},
    {"CONNECTION_LOST_CONNECTION", "connection.disconnected.timeout"},
    {"OTHER_RECEIVED_POKE", "user.poked.self"},
    {"OTHER_WHISPERTARGET_NOT_FOUND", "whisper.target.missing"},
    {"OTHER_WHISPERTARGET_TOO_MANY", "whisper.target.tooMany"},
    {"SPECIAL_WHISPER_NOTIFY", "whisper.received"},
    {"SPECIAL_SOUND_TEST", "sound.test"},
    {"SPECIAL_3D_TEST", "sound.test"},
    {"CHANNEL_CREATED_BY_YOU", "channel.created"},
    {"CHANNEL_CREATED_BY_OTHER", "channel.created"},
    {"CHANNEL_DELETED_BY_YOU", "channel.deleted"},
    {"CHANNEL_DELETED_BY_OTHER", "channel.deleted"},
    {"CHANNEL_EDITED_CURRENT_BY_YOU", "channel.edited.self"},
    {"CHANNEL_EDITED_CURRENT_BY_OTHER", "channel.edited"},
    {"CHANNEL_EDITED_OTHER_BY_YOU", "channel.edited.self"},
    {"CHANNEL_EDITED_OTHER_BY_OTHER", "channel.edited"},
    {"CHANNEL_MOVED_BY_YOU", "channel.moved"},
    {"CHANNEL_MOVED_BY_OTHER", "channel.moved"},
    {"SERVER_EDITED_BY_YOU", "server.edited.self"},
    {"SERVER_EDITED_BY_OTHER", "server.edited"},
    {"SERVER_INSUFFICIENT_PERMISSIONS", "error.insufficient_permissions"},
    {"SERVER_ERROR", "connection.refused"},
    {"CLIENT_CONNECTION_CONNECTED_CURRENT_CHANNEL", "user.joined.connect"},
    {"CLIENT_CONNECTION_DISCONNECTED_CURRENT_CHANNEL", "user.left.disconnect"},
    {"CLIENT_CONNECTION_LOST_CONNECTION_CURRENT_CHANNEL", "user.left.timeout"},
    {"CLIENT_SWITCHED_TO_CURRENT_CHANNEL_APPEARS", "user.joined"},
    {"CLIENT_SWITCHED_TO_CURRENT_CHANNEL_STAYS", "user.joined"},
    {"CLIENT_SWITCHED_FROM_CURRENT_CHANNEL_DISAPPEARS", "user.left"},
    {"CLIENT_SWITCHED_FROM_CURRENT_CHANNEL_STAYS", "user.left"},
    {"CLIENT_MOVED_TO_CURRENT_CHANNEL_APPEARS", "user.joined.moved"},
    {"CLIENT_MOVED_TO_CURRENT_CHANNEL_STAYS", "user.moved"},
    {"CLIENT_MOVED_FROM_CURRENT_CHANNEL_DISAPPEARS", "user.left.moved"},
    {"CLIENT_MOVED_FROM_CURRENT_CHANNEL_STAYS", "user.left.moved"},
    {"CLIENT_WAS_KICKED_FROM_CHANNEL_TO_CURRENT_CHANNEL_APPEARS", "user.joined.kicked"},
    {"CLIENT_WAS_KICKED_FROM_CHANNEL_TO_CURRENT_CHANNEL_STAYS", "user.joined.kicked"},
    {"CLIENT_WAS_KICKED_FROM_CHANNEL_FROM_CURRENT_CHANNEL_DISAPPEARS", "user.left.kicked.channel"},
    {"CLIENT_WAS_KICKED_FROM_CHANNEL_FROM_CURRENT_CHANNEL_STAYS", "user.left.kicked.channel"},
    {"CLIENT_WAS_KICKED_FROM_SERVER_CURRENT_CHANNEL", "user.left.kicked.server"},
    {"CLIENT_WAS_BANNED_CURRENT_CHANNEL", "user.left.banned"},
    {"CLIENT_WAS_BANNED_SERVER", "user.left.banned"},
    {"YOU_SWITCHED_CHANNEL", "channel.joined"},
    {"YOU_WERE_MOVED_TO_DIFFERENT_CHANNEL", "user.moved.self"},
    {"YOU_WERE_KICKED_FROM_SERVER", "server.kicked"},
    {"YOU_WERE_KICKED_FROM_CHANNEL", "channel.kicked"},
    {"YOU_WERE_BANNED", "connection.banned"},
    {"YOU_SERVERGROUP_ADDED_BY_USER", "group.server.assigned.self"},
    {"YOU_SERVERGROUP_REMOVED_BY_USER", "group.server.revoked.self"},
    {"YOU_CHANNELGROUP_CHANGED_BY_USER", "group.channel.changed.self"},
    {"CHAT_SENT_MESSAGE", "message.sent"},
    {"CHAT_RECEIVED_MESSAGE", "message.received"},
    {"CHAT_SENT_MESSAGE_CLIENT", "message.sent"},
    {"CHAT_RECEIVED_MESSAGE_CLIENT", "message.received"},
    {"CHAT_SENT_MESSAGE_CHANNEL", "message.sent"},
    {"CHAT_RECEIVED_MESSAGE_CHANNEL", "message.received"},
    {"CHAT_SENT_MESSAGE_SERVER", "message.sent"},
    {"CHAT_RECEIVED_MESSAGE_SERVER", "message.received"},
    {"CLIENT_RECORDING_START", "recording.started"},
    {"CLIENT_RECORDING_STOP", "recording.stopped"},
    {"CLIENT_RECORDING_IN_CHANNEL", "recording.active"},
    {"SOUND_CAPTURE_MUTED", "microphone.muted"},
    {"SOUND_CAPTURE_UNMUTED", "microphone.activated"},
    {"SOUND_PLAYBACK_MUTED", "sound.muted"},
    {"SOUND_PLAYBACK_UNMUTED", "sound.activated"},
    {"STATUS_SET_AWAY", "away_activated"},
    {"STATUS_SET_PRESENT", "away_deactivated"},
    // The keys of events that only this program has, and no other voice client.
    {"USER.BANNED", "user.banned"},
    {"FILE.UPLOAD.FINISHED", "file.upload.finished"},
    {"FILE.DOWNLOAD.FINISHED", "file.download.finished"},
};

// Pairs of events. If a sound pack has no sound for the second event, the second event gets the sound of the
// first.
constexpr std::pair<const char*, const char*> related_events[] = {
    {"server.edited.self", "server.edited"},
    {"connection.banned", "user.banned"},
    {"group.server.assigned.self", "group.server.assigned"},
    {"group.server.revoked.self", "group.server.revoked"},
    {"group.channel.changed.self", "group.channel.changed"},
};

// Where to look for an event's sound if the sound pack does not list one. Each candidate is the name of a
// file. A candidate without ".wav" is another event, whose sound is used.
struct Fallback {
    // A plain C string, because the map's lookups take a std::string, to which a string_view does
    // not convert by itself.
    const char* event;
    std::array<std::string_view, 4> candidates;
};
// The rows are worked through from top to bottom and their candidates from left to right, so a row
// may borrow a sound that an earlier row has just found.
constexpr Fallback fallbacks[] = {
    {"sound.test", {"testsound.wav", "connected.wav", "3d_test.wav"}},
    {"user.moved.self",
     {"user.moved", "you_were_moved.wav", "neutral_moved_tocurrentchannel_staysinview.wav",
      "neutral_moved_tocurrentchannel.wav"}},
    {"user.joined.moved",
     {"user.moved", "neutral_moved_tocurrentchannel_staysinview.wav", "neutral_moved_tocurrentchannel.wav",
      "neutral_moved_tocurrentchannel_appears.wav"}},
    {"user.banned", {"connection.banned", "you_were_banned.wav"}},
    {"whisper.received", {"whisper.received.wav", "whisper_notify.wav", "special_whisper_notify.wav"}},
};

std::string ascii_upper(std::string text) {
    for (char& c : text)
        if (c >= 'a' && c <= 'z') c = char(c - 'a' + 'A');
    return text;
}

// One `key = value` line. The section is in lower case; key and value keep their case.
struct Entry {
    std::string section, key, value;
};

std::vector<Entry> read_entries(std::string_view text) {
    std::vector<Entry> entries;
    std::string section;
    for (auto line : split(text, '\n')) {
        line = trim(line);
        if (line.empty() || line.starts_with('#') || line.starts_with(';')) continue;
        auto equals = line.find('=');
        // Brackets are tested first, so "[a=b]" opens a section. Any other line is cut at its
        // first "=", so `X = play("a=b.wav")` keeps the second one in its value. Entries before
        // the first header have an empty section.
        if (line.size() > 1 && line.starts_with('[') && line.ends_with(']'))
            section = lower(line.substr(1, line.size() - 2));
        else if (equals != line.npos)
            entries.push_back({section, std::string(trim(line.substr(0, equals))),
                               std::string(trim(line.substr(equals + 1)))});
    }
    return entries;
}

// Reads the name of the file from a value like `play("file.wav")`. Returns "" for any other value.
std::string played_file(std::string_view value) {
    // Lower case serves only to find the word. The name is cut from the original value at the same
    // position, which relies on ascii_lower keeping the length. `Play ( "${clientType}_in.wav" )`
    // gives "neutral_in.wav".
    auto play = ascii_lower(value).find("play");
    if (play == value.npos) return {};
    auto rest = value.substr(play + 4);
    // Steps over the expected character if it comes next, after blanks at most.
    auto take = [&](char expected) {
        rest = trim(rest);
        bool is_there = rest.starts_with(expected);
        if (is_there) rest.remove_prefix(1);
        return is_there;
    };
    if (!take('(') || !take('"')) return {};
    auto end = rest.find('"');
    if (end == rest.npos) return {};
    std::string file(rest.substr(0, end));
    rest.remove_prefix(end + 1);
    if (!take(')')) return {};
    return QString::fromStdString(file)
        .replace("${clienttype}", "neutral", Qt::CaseInsensitive)
        .toStdString();
}

void add_fallbacks(SoundFiles& files, const fs::path& folder) {
    for (const auto& [event, candidates] : fallbacks) {
        if (files.contains(event)) continue;
        for (std::string_view candidate : candidates) {
            // A candidate that is an event is exchanged for that event's file, or for "" if it has
            // none yet. The view points into the map, which is not changed until the lookup is
            // over.
            if (!candidate.ends_with(".wav")) {
                auto other = files.find(std::string(candidate));
                candidate = other == files.end() ? "" : std::string_view(other->second);
            }
            auto found = find_pack_file(folder, candidate);
            if (!found) continue;
            files[event] = found->string();
            break;
        }
    }
}

}  // namespace

std::set<std::string_view> sound_event_names() {
    // The views point into the constant table, so they stay valid as long as the program runs.
    std::set<std::string_view> names;
    for (auto& [key, name] : event_keys)
        // leave out "user.moved": it is not a real event, only its sound is used for other events
        if (name != "user.moved") names.insert(name);
    return names;
}

std::string_view sound_event_called(const std::string& name) {
    auto upper = ascii_upper(name);
    auto row = std::ranges::find_if(event_keys, [&](auto& each) {
        // Either column may match: "chat_sent_message" and "Message.Sent" both give
        // "message.sent".
        return each.first == upper || ascii_upper(std::string(each.second)) == upper;
    });
    return row == std::end(event_keys) ? "" : row->second;
}

SoundFiles sounds_by_name(const fs::path& folder) {
    std::vector<std::string> names;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        if (auto name = entry->path().filename().string(); valid_text(name) == name) names.push_back(name);
    // The order of a directory listing is not defined, so the names are sorted first. That settles
    // which files fit under the limit and which of several endings wins: "a.mp3", "a.ogg" and
    // "a.wav" share the stem "a", and the last one, "a.wav", stays.
    std::ranges::sort(names);
    SoundFiles files;
    for (auto& name : names) {
        if (files.size() == most_sounds) break;
        // min() is for names shorter than four characters, where the subtraction would wrap
        // around. The test for more than four below leaves out a file called just ".wav".
        auto ending = ascii_lower(name.substr(name.size() - std::min<std::size_t>(name.size(), 4)));
        if (name.size() > 4 && (ending == ".wav" || ending == ".ogg" || ending == ".mp3"))
            files[name.substr(0, name.size() - 4)] = name;
    }
    return files;
}

PackSettings read_pack_settings(std::string_view text, const fs::path& folder) {
    PackSettings pack;
    // The keys of the pack's sounds, each with its file. If the pack lists a key twice, the key keeps its
    // first place in this list, but gets the last file.
    std::vector<std::pair<std::string, std::string>> sounds;
    for (auto& [section, key, value] : read_entries(text)) {
        // Empty values are passed over, so a bare `name=` leaves the default name in place.
        if (section == "info" && !value.empty()) {
            auto name = lower(key);
            if (name == "name") pack.name = value;
            if (name == "author") pack.author = value;
            if (name == "version") pack.version = value;
        }
        auto file = section == "soundfiles" ? played_file(value) : std::string();
        // Only keys that the table knows get further, so `sounds` cannot outgrow the table's two
        // columns, however long the text is.
        if (file.empty() || sound_event_called(key).empty()) continue;
        // Upper case makes "server_error" and "SERVER_ERROR" one key, so that the later line
        // replaces the file of the earlier one.
        key = ascii_upper(key);
        auto known = std::ranges::find(sounds, key, &std::pair<std::string, std::string>::first);
        if (known == sounds.end())
            sounds.emplace_back(key, file);
        else
            known->second = file;
    }
    auto& files = pack.files;
    for (const auto& [key, file] : sounds) {
        std::string event(sound_event_called(key));
        // The first key whose file is found wins the event. If CHANNEL_EDITED_CURRENT_BY_YOU names
        // a missing file, CHANNEL_EDITED_OTHER_BY_YOU can still supply "channel.edited.self".
        if (files.contains(event)) continue;
        if (auto found = find_pack_file(folder, file)) files[event] = found->string();
    }
    for (auto [event, other] : related_events)
        if (auto found = files.find(event); found != files.end()) files.try_emplace(other, found->second);
    add_fallbacks(files, folder);
    // A dot in the stem, as in "user.joined.wav", marks a file named after an event; the two away
    // events are the only ones in the table without a dot. A file like "connected.wav" would
    // otherwise be listed as an event "connected".
    for (const auto& [stem, file] : sounds_by_name(folder))
        if (stem.contains('.') || stem == "away_activated" || stem == "away_deactivated")
            files.try_emplace(stem, file);
    // Some packs contain a sound that says that the whisper list is empty. Nobody wants to hear this sound,
    // so it is removed.
    std::erase_if(files, [](const auto& each) {
        // The line break keeps a match from running from the event's name into the file's. Coming
        // last, this also catches sounds that the fallbacks have added.
        return each.first == "whisper.list.empty" ||
               lower(each.first + "\n" + each.second).contains("whisperlist_is_empty");
    });
    return pack;
}

}  // namespace kq
