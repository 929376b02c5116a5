#pragma once

#include "base/files.h"

namespace kq {

// Returns the folder with the program's files. That is the folder in TALVORI_KQ_DATA, or else "Talvori KQ" in
// the user's folder for application data. If it is missing, it is created with its subfolders, and only the
// user can read it.
fs::path data_dir();

// The folders in which all of the user's programs store their data and configuration.
fs::path user_data_folder();  // XDG_DATA_HOME, else ".local/share" in the home folder
fs::path config_folder();     // XDG_CONFIG_HOME, else ".config" in the home folder

// Returns the path of the socket on which a running program with this data folder listens. It is in
// XDG_RUNTIME_DIR if that folder exists and is private. Otherwise it is in the data folder itself.
fs::path instance_socket_path(const fs::path& data_dir);

}  // namespace kq
