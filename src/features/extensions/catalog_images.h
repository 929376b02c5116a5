#pragma once

#include <map>

#include "base/files.h"
#include "ipc/router.h"
#include "runtime/http.h"

namespace kq {

std::string catalog_image_key(std::string_view text);  // the SHA-1 hash of the text, as 40 hexadecimal digits

// A cache on the disk for the preview pictures of the content catalog. Each picture is downloaded once. After
// a week, the program asks the picture's server whether the picture has changed. Pages load the pictures from
// the host "fnm-catalog-img.localhost", by a key. The folder has two files for each picture: the picture
// itself, and a record with its URL, type and download time.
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
    std::map<std::string, std::string> sources;  // the original addresses of the pictures, by key
};

}  // namespace kq
