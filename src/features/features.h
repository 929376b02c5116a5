#pragma once

namespace kq {

struct Program;

// The features: each lies in the folder of its name.
using Feature = void(Program&);
Feature add_about;          // what the program is made of, and what is new in it
Feature add_activity;       // what people play and hear
Feature add_admin;          // what those do who run a server
Feature add_avatars;        // people's faces
Feature add_bots;           // music bots
Feature add_channels;       // making, editing, moving and deleting them
Feature add_chat;           // text messages and the pictures in them
Feature add_extensions;     // the catalog of themes and sound packs
Feature add_files;          // the files of channels
Feature add_forum;          // the account at the maker's forum, and its badges
Feature add_icons;          // of servers, channels, groups and people
Feature add_info;           // what is known of servers, channels and people
Feature add_lifetime;       // start, second start and end of the program
Feature add_link_previews;  // the card below a message with a link
Feature add_media;          // screens, cameras, and videos that people watch together
Feature add_news;           // in the status bar
Feature add_page_tools;     // what pages ask of the desktop: menus, dialogs, files, their windows
Feature add_people;         // what is done to them, and what the user says of himself
Feature add_permissions;    // groups and permissions
Feature add_pictures;       // pictures from the web
Feature add_plugins;        // other people's programs within ours
Feature add_pokes;          // the window with received pokes
Feature add_profiles;       // identities, favourites, contacts
Feature add_reports;        // to the maker, and the logs
Feature add_server;         // connecting, and the tabs
Feature add_server_form;    // its settings, for those who run it
Feature add_server_list;    // servers that everybody may visit
Feature add_sounds;         // of events
Feature add_spatial;        // where the others are heard
Feature add_status_items;   // what the status bar shows
Feature add_themes;         // looks that others have made
Feature add_tray;           // the icon in the desktop's panel
Feature add_updates;        // newer versions of the program
Feature add_voice;          // microphone, loudspeaker, keys
Feature add_windows;        // the main window, and what all windows share

// All of them.
void add_features(Program& program);

}  // namespace kq
