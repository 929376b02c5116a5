#pragma once

#include <map>

#include "base/files.h"
#include "ipc/router.h"
#include "runtime/http.h"

namespace kq {

std::string catalog_image_key(std::string_view text);  // 40 hexadecimal digits

// The preview pictures of the content catalog. Pages load them under "fnm-catalog-img", by a key; each is
// fetched once and asked about again after a week. They lie in a folder, a picture and a record for each.
class CatalogImages {
  public:
    CatalogImages(Runtime& runtime, Http http, fs::path folder)
        : runtime(runtime), http(std::move(http)), folder(std::move(folder)) {}

    // What pages get in place of this address; anything but http and https stays as it is.
    std::string address_for_pages(std::string_view address);
    // By an address made above, or the original one.
    Task<PageFile> load(std::string address);

  private:
    struct Record;
    Task<PageFile> fetch(std::string key, std::string source, Record known);

    Runtime& runtime;
    const Http http;
    const fs::path folder;
    std::map<std::string, std::string> sources;  // by key
};

}  // namespace kq
