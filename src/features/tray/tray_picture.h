#pragma once

#include <QColor>
#include <QImage>
#include <optional>
#include <string>
#include <string_view>

namespace kq {

// The states of the user's voice that the tray icon shows.
enum class TrayIconKind { idle, talking, mic_muted, speaker_muted };

// The program's icon in the size and the format that `draw_tray_icon` needs.
QImage tray_base_image(const std::string& png);

// Draws the tray icon: the program's icon, which is grey while something is muted, or a ball in `talk_colour`
// while the user talks.
QImage draw_tray_icon(const QImage& base, TrayIconKind kind, std::string_view talk_colour);

// Adds a red dot, the sign that others see the user's screen or camera. No theme can hide it.
QImage with_red_dot(QImage icon);

std::string png_of(const QImage& image);

// Reads a colour like "#4cbeff" or "#abc", with any number of "#" and blanks before it.
std::optional<QColor> parse_hex_colour(std::string_view text);
// A colour as "#rrggbb" in lower case. If the text is no such colour, this returns the default colour.
std::string normalize_talk_colour(std::string_view text);

}  // namespace kq
