#include "features/plugins/paths.h"

#include "base/text.h"

namespace kq {

std::string path_for_plugin(const fs::path& path) {
    auto text = valid_text(path.lexically_normal().string());
    replace_all(text, "/", "\\");
    return text;
}

fs::path plugin_path(const fs::path& folder, std::string_view text) {
    std::string plain(text.substr(0, text.find('\0')));  // the system also ends paths at a zero byte
    replace_all(plain, "\\", "/");
    auto path = (folder / plain).lexically_normal();
    return path.has_filename() || path == path.root_path() ? path : path.parent_path();
}

std::optional<fs::path> path_within(const fs::path& base, const fs::path& path) {
    auto key = [](const fs::path& part) { return lower(valid_text(part.string())); };
    auto part = path.begin();
    for (const fs::path& own : base) {
        if (own.empty()) continue;  // a path that ends with "/" has an empty last part
        if (part == path.end() || key(*part++) != key(own)) return {};
    }
    auto place = base;
    for (; part != path.end(); ++part) place /= *part;
    return place;
}

std::optional<fs::path> real_path_within(const fs::path& base, const fs::path& path) {
    auto place = path_within(base, path);
    if (!place) return {};
    std::error_code error;
    auto real_base = fs::canonical(base, error);
    auto real_place = fs::weakly_canonical(*place, error);
    // Refuses a symlink whose target does not exist: writing to the symlink would create a file at its
    // target, which may be outside of `base`.
    if (error || fs::is_symlink(real_place, error)) return {};
    auto [end, part] = std::ranges::mismatch(real_base, real_place);
    if (end != real_base.end()) return {};
    return real_place;
}

}  // namespace kq
