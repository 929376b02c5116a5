#pragma once

namespace kq {

struct Program;

// A function that adds one feature to the program. The feature's code is in the folder of the same name.
using Feature = void(Program&);

// The "About" window: versions, libraries and release notes.
Feature add_about;
// Shows which games people play and which music they hear.
Feature add_activity;
// Tools for the administrators of a server, like bans and complaints.
Feature add_admin;
// Avatars: the pictures that people choose for themselves.
Feature add_avatars;
// Music bots.
Feature add_bots;
// Making, editing, moving and deleting channels.
Feature add_channels;
// Text messages and the pictures in them.
Feature add_chat;
// The catalog of themes, sound packs and plugins.
Feature add_extensions;
// The files of channels.
Feature add_files;
// The user's account at the maker's forum, and the badges of this account.
Feature add_forum;
// The icons of servers, channels, groups and people.
Feature add_icons;
// The info panel: what is known of servers, channels and people.
Feature add_info;
// How the program starts and ends, and what happens if the user starts it while it is already running.
Feature add_lifetime;
// The preview card below a message with a link.
Feature add_link_previews;
// Sharing of screens and cameras, and videos that people watch together.
Feature add_media;
// The news in the status bar.
Feature add_news;
// Lets pages use the desktop: menus, dialogs, files and their windows.
Feature add_page_tools;
// What the user can do to other people, like kicking them, and the user's own status, like "away".
Feature add_people;
// Groups and permissions.
Feature add_permissions;
// Pictures from the web, like a server's banner.
Feature add_pictures;
// Plugins: other people's programs that run within this one.
Feature add_plugins;
// The window with received pokes.
Feature add_pokes;
// Identities, favourites, contacts.
Feature add_profiles;
// Problem reports to the program's maker, and the logs.
Feature add_reports;
// Connecting to servers, and the tabs.
Feature add_server;
// The settings of a server, for its administrators.
Feature add_server_form;
// The list of public servers.
Feature add_server_list;
// Sound packs: the sounds of events.
Feature add_sounds;
// Spatial sound: from which direction the user hears each person, and how loud.
Feature add_spatial;
// Which items the status bar shows.
Feature add_status_items;
// Themes: other looks for the program.
Feature add_themes;
// The icon in the desktop's panel.
Feature add_tray;
// Updates to newer versions of the program.
Feature add_updates;
// The user's voice: microphone, loudspeakers, and keys like push-to-talk.
Feature add_voice;
// The main window, and what all windows share.
Feature add_windows;

// Adds all features to the program.
void add_features(Program& program);

}  // namespace kq
