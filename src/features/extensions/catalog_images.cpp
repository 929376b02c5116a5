#include "features/extensions/catalog_images.h"

#include <QCryptographicHash>
#include <QUrl>

#include "base/data_folder.h"
#include "base/log.h"
#include "base/moment.h"
#include "base/text.h"
#include "base/web_address.h"
#include "features/content/downloads.h"
#include "features/pictures/picture_bytes.h"

namespace kq {
namespace {

constexpr std::int64_t a_week = 7 * 24 * 3600 * 1000;

// The address in its normal form, without a fragment; "" if it is no address on the web.
std::string web_source(std::string_view text) {
    QUrl address = read_address(trim(text));
    if (!is_web_address(address) || address.host() == "fnm-catalog-img.localhost") return "";
    if (address.path().isEmpty()) address.setPath("/");
    return address.toEncoded(QUrl::RemoveFragment).toStdString();
}

// Pages load a picture by an address that ends with the picture's key. Returns this key, or "" if the address
// has none.
std::string key_in(std::string_view address) {
    address = address.substr(0, address.find_first_of("?#"));
    while (address.ends_with('/')) address.remove_suffix(1);
    auto key = ascii_lower(address.substr(address.rfind('/') + 1));
    bool is_key = key.size() == 40 && key.find_first_not_of("0123456789abcdef") == key.npos;
    return is_key ? key : "";
}

// The MIME type of a picture that pages may draw, "" for everything else. The type is read from the picture's
// content. Only a drawing (SVG) is recognised by the type that the server has named (`announced`).
std::string type_of(const std::string& bytes, std::string_view announced) {
    if (auto type = picture_mime_type(bytes); !type.empty())
        return is_small_enough(bytes) ? std::string(type) : "";
    return announced.contains("svg") && !bytes.empty() ? "image/svg+xml" : "";
}

std::string ending_of(std::string_view type) {
    if (type == "image/jpeg") return ".jpg";
    return type == "image/svg+xml" ? ".svg" : "." + std::string(type.substr(type.find('/') + 1));
}

}  // namespace

std::string catalog_image_key(std::string_view text) {
    return QCryptographicHash::hash({text.data(), qsizetype(text.size())}, QCryptographicHash::Sha1)
        .toHex()
        .toStdString();
}

struct CatalogImages::Record {
    Json about;  // the picture's URL, type and download time; null = there is no record of this picture
    std::string bytes;  // the content of the picture file; "" = there is no such file

    bool is_fresh() const {
        auto fetched = lenient_integer_at(about, "fetchedAt").value_or(0);
        // If the URL has led to no picture that pages can show, the cache has only a record and no picture
        // file. Such a record has no member "ext" (the file's extension), and is complete without a file.
        bool is_complete = !bytes.empty() || !about.contains("ext");
        auto age = unix_milliseconds() - fetched;  // negative if the clock was wrong before
        return is_complete && fetched > 0 && age >= 0 && age < a_week;
    }
    Result<PageFile> file() const {
        if (bytes.empty()) return fail("Not found");
        return PageFile{bytes, text_at(about, "contentType")};
    }
};

std::string CatalogImages::address_for_pages(std::string_view address) {
    auto source = web_source(address);
    if (source.empty()) return std::string(trim(address));
    auto key = catalog_image_key(source);
    sources[key] = source;
    return "http://fnm-catalog-img.localhost/cache/" + key;
}

Task<PageFile> CatalogImages::load(std::string address) {
    auto source = web_source(address);
    auto key = source.empty() ? key_in(address) : catalog_image_key(source);
    if (key.empty()) co_return fail("Not found");
    auto record = CO_TRY(co_await runtime.on_pool([&] {
        Record found{.about = read_json_file(folder, key + ".meta.json"), .bytes = {}};
        auto ending = text_at(found.about, "ext");
        if (ending.starts_with('.') && !ending.contains('/'))
            found.bytes = read_file(folder / (key + ending)).value_or("");
        if (type_of(found.bytes, text_at(found.about, "contentType")).empty()) found.bytes.clear();
        return found;
    }));
    if (source.empty() && sources.contains(key)) source = sources[key];
    if (source.empty()) source = web_source(text_at(record.about, "url"));
    if (source.empty()) co_return fail("Not found");
    if (record.is_fresh()) co_return record.file();
    co_return co_await fetch(std::move(key), std::move(source), std::move(record));
}

// Downloads a picture if it has changed. If the server fails, the cached picture is used, even if it is old.
Task<PageFile> CatalogImages::fetch(std::string key, std::string source, Record known) {
    HttpHeaders headers = content_headers();
    headers.emplace_back("Accept", "image/*,*/*;q=0.8");
    if (!known.bytes.empty())
        for (auto [header, name] :
             {std::pair("If-None-Match", "etag"), {"If-Modified-Since", "lastModified"}})
            if (auto value = text_at(known.about, name); !value.empty()) headers.emplace_back(header, value);
    auto answer = co_await http({.url = source,
                                 .headers = std::move(headers),
                                 .timeout = seconds(20),
                                 .body_limit = 5 << 20,
                                 .redirects = 10});
    bool is_unchanged = answer && answer->status == 304 && !known.bytes.empty();
    if (!answer || (!is_unchanged && (answer->status < 200 || answer->status > 299))) {
        log_warning("[catalog-image-cache] fetch failed: " +
                    (answer ? "HTTP " + std::to_string(answer->status) : answer.error().text));
        co_return known.file();
    }
    Record next = known;
    co_return co_await runtime.on_pool([&]() -> Result<PageFile> {
        auto type = is_unchanged ? "" : type_of(answer->body, answer->header("content-type"));
        if (!type.empty()) {
            next.about = {{"url", source}, {"contentType", type}, {"ext", ending_of(type)}};
            for (auto [header, name] : {std::pair("etag", "etag"), {"last-modified", "lastModified"}})
                if (auto value = answer->header(header); !value.empty()) next.about[name] = value;
            next.bytes = std::move(answer->body);
        } else if (known.bytes.empty()) {
            next.about = {{"url", source}};
        }
        next.about["fetchedAt"] = unix_milliseconds();
        std::error_code ignored;
        (void)make_folder(folder);
        auto ending = text_at(next.about, "ext"), old_ending = text_at(known.about, "ext");
        auto stored = type.empty() ? Result<>() : write_file(folder / (key + ending), next.bytes);
        if (stored) stored = write_file(folder / (key + ".meta.json"), json_text(next.about));
        if (stored && !known.bytes.empty() && old_ending != ending)
            fs::remove(folder / (key + old_ending), ignored);
        return next.file();
    });
}

}  // namespace kq
