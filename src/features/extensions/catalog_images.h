#pragma once

#include <map>

#include "base/files.h"
#include "ipc/router.h"
#include "runtime/http.h"

namespace kq {

std::string catalog_image_key(std::string_view text);  // the SHA-1 hash of the text, as 40 hexadecimal digits

// A cache on the disk for the preview pictures of the content catalog. Pages load them under
// "fnm-catalog-img", by a key. Each picture is downloaded once, and after a week its server is asked whether
// it has changed. The folder has two files for each: the picture and a record.
class CatalogImages {
  public:
    CatalogImages(Runtime& runtime, Http http, fs::path folder)
        : runtime(runtime), http(std::move(http)), folder(std::move(folder)) {}

    // Returns the address by which pages load the picture at `address`. If `address` does not begin with http
    // or https, it is returned unchanged.
    std::string address_for_pages(std::string_view address);
    // Loads a picture, by the address from `address_for_pages` or by the original one.
    Task<PageFile> load(std::string address);

  private:
    struct Record;
    Task<PageFile> fetch(std::string key, std::string source, Record known);

    Runtime& runtime;
    const Http http;
    const fs::path folder;
    std::map<std::string, std::string> sources;  // original addresses, by key
};

}  // namespace kq
