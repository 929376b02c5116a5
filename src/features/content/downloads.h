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

// For what the catalog leads to: reaches nothing that is nearer to this computer than the catalog itself.
Http no_nearer_than(Runtime& runtime, Http http, std::string catalog);

struct DownloadLimits {
    std::uint64_t size = ArchiveLimits().size;  // no archive that is larger could be unpacked
    milliseconds time{0};                       // for all of it; 0 = as long as something comes
};
// Downloads it into a new file. `progress` hears how much of it is there, from 0 to 1, on another thread; 0
// throughout when nobody knows. Gives what the server has said about it.
Task<HttpAnswer> download_offer(const Http& http, std::string address, fs::path file,
                                std::function<void(double)> progress, DownloadLimits limits = {});

// With which all that belongs to the catalog is asked for.
HttpHeaders content_headers();

}  // namespace kq
