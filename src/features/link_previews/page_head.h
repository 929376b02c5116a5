#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

namespace kq {

// Reads the head of a web page that lies at this address: {url, title, description, image, siteName}, all of
// them texts. What the page does not say is "", `image` is an absolute http or https address.
Json scan_link_preview(std::string_view html, const std::string& address);

std::string decode_html_entities(std::string_view text);

// The text on one line. If it has more characters than the limit, it is cut and ends in "…".
std::string clean_preview_text(std::string_view text, std::size_t limit);

}  // namespace kq
