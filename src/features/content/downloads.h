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

// An HTTP client for addresses from the catalog. It refuses addresses that are nearer to this computer than
// the catalog itself, so that a catalog on the internet cannot make the program send requests into the user's
// own network.
Http limit_http_reach(Runtime& runtime, Http http, std::string catalog);

struct DownloadLimits {
    std::uint64_t size = ArchiveLimits().size;  // a larger archive could not be unpacked
    // The time limit for the whole download. 0 = no such limit: the download then only fails if no data
    // arrive for a while.
    milliseconds time{0};
};
// Downloads an offer into a new file. `progress` gets the part that has arrived, from 0 to 1, on another
// thread; it stays 0 if the size is not known. Returns the server's answer, which tells more about the file.
Task<HttpAnswer> download_offer(const Http& http, std::string address, fs::path file,
                                std::function<void(double)> progress, DownloadLimits limits = {});

// The HTTP headers for all requests to the catalog and for its downloads.
HttpHeaders content_headers();

}  // namespace kq
