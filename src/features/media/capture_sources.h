#pragma once

#include <optional>
#include <string>

#include "base/json.h"
#include "platform/capture.h"

namespace kq {

// The ids by which pages name a source: "screen:0:0", "window:132456:0".
std::string capture_source_id(CaptureTarget target);
std::optional<CaptureTarget> parse_capture_source_id(std::string_view id);

// The screens and windows that the user can share, as pages get them: "id", "label", "kind", a "thumbnail"
// and for windows an "icon". May take some seconds.
Json list_capture_sources(CaptureSystem& system, bool with_thumbnails);

}  // namespace kq
