#pragma once

#include "base/files.h"
#include "features/content/archives.h"
#include "runtime/http.h"
#include "runtime/runtime.h"

namespace kq {

// Something that the content catalog offers.
struct Offer {
    std::string catalog_id, address;
};
Result<Offer> read_offer(const Json& payload);

// An HTTP client for addresses that the catalog contains. If the catalog is on the internet, the client
// refuses addresses in the user's own network and on this computer. Otherwise the catalog could make the
// program send requests to the user's router, for example. If the catalog is in the user's own network, only
// addresses on this computer are refused.
Http limit_http_reach(Runtime& runtime, Http http, std::string catalog);

struct DownloadLimits {
    std::uint64_t size = ArchiveLimits().size;  // a larger archive could not be unpacked
    // The time limit for the whole download. 0 = no such limit: the download then only fails if no data
    // arrive for a while.
    milliseconds time{0};
};
// Downloads an offer into a new file. `progress` is called on another thread with the part that has arrived,
// from 0 to 1, or always with 0 if the size is unknown. Returns the server's answer, because its HTTP headers
// describe the file.
Task<HttpAnswer> download_offer(const Http& http, std::string address, fs::path file,
                                std::function<void(double)> progress, DownloadLimits limits = {});

// The HTTP headers for all requests to the catalog and for its downloads.
HttpHeaders content_headers();

}  // namespace kq
