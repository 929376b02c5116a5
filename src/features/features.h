#pragma once

namespace kq {

struct Program;

// The features: each lies in the folder of its name.
using Feature = void(Program&);

// What the program is made of, and what is new in it.
Feature add_about;
// What people play and hear.
Feature add_activity;
// What administrators of a server do.
Feature add_admin;
// People's pictures.
Feature add_avatars;
// Music bots.
Feature add_bots;
// Making, editing, moving and deleting channels.
Feature add_channels;
// Text messages and the pictures in them.
Feature add_chat;
// The catalog of themes and sound packs.
Feature add_extensions;
// The files of channels.
Feature add_files;
// The account at the maker's forum, and its badges.
Feature add_forum;
// The icons of servers, channels, groups and people.
Feature add_icons;
// What is known of servers, channels and people.
Feature add_info;
// Start, second start and end of the program.
Feature add_lifetime;
// The card below a message with a link.
Feature add_link_previews;
// Screens, cameras, and videos that people watch together.
Feature add_media;
// The news in the status bar.
Feature add_news;
// What pages ask of the desktop: menus, dialogs, files, their windows.
Feature add_page_tools;
// What is done to other people, and what the user says about themselves.
Feature add_people;
// Groups and permissions.
Feature add_permissions;
// Pictures from the web.
Feature add_pictures;
// Other people's programs within ours.
Feature add_plugins;
// The window with received pokes.
Feature add_pokes;
// Identities, favourites, contacts.
Feature add_profiles;
// Reports to the maker, and the logs.
Feature add_reports;
// Connecting, and the tabs.
Feature add_server;
// The settings of a server, for its administrators.
Feature add_server_form;
// Servers that everybody may visit.
Feature add_server_list;
// The sounds of events.
Feature add_sounds;
// From where the user hears the others.
Feature add_spatial;
// What the status bar shows.
Feature add_status_items;
// Looks that others have made.
Feature add_themes;
// The icon in the desktop's panel.
Feature add_tray;
// Newer versions of the program.
Feature add_updates;
// Microphone, loudspeaker, keys.
Feature add_voice;
// The main window, and what all windows share.
Feature add_windows;

// All of them.
void add_features(Program& program);

}  // namespace kq
