#pragma once

#include "base/files.h"

namespace kq {

// Where the program keeps its files: the folder named by TALVORI_KQ_DATA, else "Talvori KQ" among the user's
// application data. Created with its sub-folders when missing, readable by the user only.
fs::path data_dir();

// Where all programs of the user keep their data and their configuration.
fs::path user_data_folder();  // XDG_DATA_HOME, else ".local/share" in the home folder
fs::path config_folder();     // XDG_CONFIG_HOME, else ".config" in the home folder

// The path of the socket of the running program that uses this data folder. It is in XDG_RUNTIME_DIR if that
// exists and is private, else in the data folder itself.
fs::path session_place(const fs::path& data_dir);

}  // namespace kq
