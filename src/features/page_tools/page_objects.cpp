#include "features/page_tools/page_objects.h"

#include <algorithm>

#include "base/files.h"
#include "features/pictures/picture_bytes.h"
#include "features/tray/tray_picture.h"
#include "ipc/payload_bytes.h"

namespace kq {
namespace {

// Finds an object that this page has created, like a menu, by the number in the request. Fails if the page
// has no object with this number.
template <class Things>
Result<typename Things::iterator> find_own(Things& things, const std::string& window, const Json& arguments,
                                           std::string_view key = "rid") {
    auto number = integer_at(arguments, key).value_or(0);
    auto found = things.find(number);
    if (found == things.end() || found->second.window != window)
        return fail("The resource id " + std::to_string(number) + " is invalid.");
    return found;
}

Json numbers(std::string_view bytes) {
    Json list = Json::array();
    for (char byte : bytes) list.push_back(std::uint8_t(byte));
    return list;
}

Json wrapped(const Json& arguments, std::string_view key) {
    const Json* bytes = member(arguments, key);
    return {{"data", bytes ? *bytes : Json()}};
}

}  // namespace

void PageObjects::add_commands(const std::function<void(std::string command, Work work)>& add) {
    add_picture_commands(add);
    add_menu_commands(add);
    add_tray_commands(add);
    add("resources|close", [this](const std::string& window, const Json& arguments) -> Task<Json> {
        if (auto picture = find_own(pictures, window, arguments)) {
            pictures.erase(*picture);
        } else if (auto icon = find_own(icons, window, arguments)) {
            auto number = (*icon)->first;
            icons.erase(*icon);
            co_await windows.desktop.set_tray(std::to_string(number), std::nullopt);
        } else {
            entries.erase(CO_TRY(find_own(entries, window, arguments)));
            show_icons();
        }
        co_return nullptr;
    });
}

void PageObjects::add_picture_commands(const std::function<void(std::string command, Work work)>& add) {
    add("image|new", [this](const std::string& window, const Json& arguments) -> Task<Json> {
        auto bytes = payload_bytes(wrapped(arguments, "rgba"));
        auto width = integer_at(arguments, "width").value_or(0),
             height = integer_at(arguments, "height").value_or(0);
        if (!bytes || width <= 0 || height <= 0 || width > most_small_pixels / height ||
            std::int64_t(bytes->size()) != width * height * 4)
            co_return fail("The colours do not fill the picture");
        co_return keep_picture(window, QImage(reinterpret_cast<const uchar*>(bytes->data()), int(width),
                                              int(height), int(width * 4), QImage::Format_RGBA8888)
                                           .copy());
    });
    add("image|from_bytes", [this](const std::string& window, const Json& arguments) -> Task<Json> {
        return add_picture(window, payload_bytes(wrapped(arguments, "bytes")).value_or(""));
    });
    add("image|from_path", [this](const std::string& window, const Json& arguments) -> Task<Json> {
        auto read = [path = text_at(arguments, "path")] { return read_file(path); };
        co_return co_await add_picture(window, CO_TRY(co_await windows.runtime.on_thread(std::move(read))));
    });
    add("image|rgba", [this](const std::string& window, const Json& arguments) -> Task<Json> {
        const QImage& image = CO_TRY(find_own(pictures, window, arguments))->second.image;
        co_return numbers(
            {reinterpret_cast<const char*>(image.constBits()), std::size_t(image.sizeInBytes())});
    });
    add("image|size", [this](const std::string& window, const Json& arguments) -> Task<Json> {
        const QImage& image = CO_TRY(find_own(pictures, window, arguments))->second.image;
        co_return Json{{"width", image.width()}, {"height", image.height()}};
    });
}

void PageObjects::add_menu_commands(const std::function<void(std::string command, Work work)>& add) {
    // Creates a menu or a menu entry. `kind` is its type: "Predefined" is a separator.
    add("menu|new", [this](const std::string& window, const Json& arguments) -> Task<Json> {
        const Json* given = member(arguments, "options");
        const Json options = given ? *given : Json::object();
        CO_TRY(check_object_limit());
        Entry entry{
            .window = window, .kind = text_at(arguments, "kind"), .keys = text_at(options, "accelerator")};
        constexpr std::string_view kinds[] = {"Menu", "Submenu", "MenuItem", "Check", "Icon", "Predefined"};
        if (std::ranges::find(kinds, entry.kind) == std::end(kinds))
            co_return fail("Unknown kind of menu entry");
        entry.look = {.label = text_at(options, "text"),
                      .separator = entry.kind == "Predefined",
                      .enabled = flag_at(options, "enabled", true)};
        if (entry.kind == "Check") entry.look.checked = flag_at(options, "checked");
        if (member(options, "icon")) entry.look.icon_png = CO_TRY(picture_png(window, options));
        auto number = ++last_number;
        entry.id = optional_text_at(options, "id").value_or(std::to_string(number));
        entries.emplace(number, std::move(entry));
        if (auto filled =
                put_entries(window, {{"rid", number}, {"items", options.value("items", Json())}}, 0);
            !filled) {
            entries.erase(number);
            co_return std::unexpected(filled.error());
        }
        co_return Json{number, entries.at(number).id};
    });
    // The default menu is empty: each page adds its own entries.
    add("menu|create_default", [this](const std::string& window, auto&) -> Task<Json> {
        CO_TRY(check_object_limit());
        auto number = ++last_number;
        entries.emplace(number, Entry{.window = window, .kind = "Menu", .id = std::to_string(number)});
        co_return Json{number, std::to_string(number)};
    });
    auto put = [this, add](std::string command, auto place) {
        add("menu|" + command, [this, place](const std::string& window, const Json& arguments) -> Task<Json> {
            CO_TRY(put_entries(window, arguments, place(arguments)));
            show_icons();
            co_return nullptr;
        });
    };
    put("append", [](auto&) { return std::string::npos; });
    put("prepend", [](auto&) { return std::size_t(0); });
    put("insert", [](const Json& arguments) {
        return std::size_t(std::max<Number>(0, integer_at(arguments, "position").value_or(0)));
    });
    auto take = [this](std::vector<Number>& list, std::vector<Number>::iterator place) -> Json {
        if (place == list.end()) return nullptr;
        auto taken = reference(*place);
        list.erase(place);
        show_icons();
        return taken;
    };
    add("menu|remove", [this, take](const std::string& window, const Json& arguments) -> Task<Json> {
        auto& list = CO_TRY(find_own(entries, window, arguments))->second.entries;
        co_return take(list, std::ranges::find(list, integer_at(arguments, "item").value_or(0)));
    });
    add("menu|remove_at", [this, take](const std::string& window, const Json& arguments) -> Task<Json> {
        auto& list = CO_TRY(find_own(entries, window, arguments))->second.entries;
        auto place = integer_at(arguments, "position").value_or(-1);
        co_return take(list, place < 0 || place >= Number(list.size()) ? list.end() : list.begin() + place);
    });
    add("menu|items", [this](const std::string& window, const Json& arguments) -> Task<Json> {
        Json list = Json::array();
        for (Number number : CO_TRY(find_own(entries, window, arguments))->second.entries)
            if (entries.contains(number)) list.push_back(reference(number));
        co_return list;
    });
    add("menu|get", [this](const std::string& window, const Json& arguments) -> Task<Json> {
        auto id = text_at(arguments, "id");
        for (Number number : CO_TRY(find_own(entries, window, arguments))->second.entries)
            if (auto found = entries.find(number); found != entries.end() && found->second.id == id)
                co_return reference(number);
        co_return nullptr;
    });
    // Opens a menu. Returns the id of the entry that the user has chosen, or null if they have closed the
    // menu without choosing one.
    add("menu|popup", [this](const std::string& window, const Json& arguments) -> Task<Json> {
        auto items = menu_items(CO_TRY(find_own(entries, window, arguments))->first);
        if (items.empty()) co_return nullptr;
        const Json* at = member(arguments, "at");
        auto place =
            at ? Position{number_at(*at, "x").value_or(0), number_at(*at, "y").value_or(0)} : Position{};
        auto chosen = co_await windows.desktop.popup_menu(window, std::move(items), place);
        co_return chosen ? choose(std::atoll(chosen->c_str())) : Json();
    });
    // These commands do nothing: this desktop has no bar for the menu of a program, and the pages draw their
    // own.
    for (std::string command : {"set_as_app_menu", "set_as_window_menu", "set_as_windows_menu_for_nsapp",
                                "set_as_help_menu_for_nsapp"})
        add("menu|" + command, [this](const std::string& window, const Json& arguments) -> Task<Json> {
            CO_TRY(find_own(entries, window, arguments));
            co_return nullptr;
        });

    auto read_out = [this, add](std::string command, auto read) {
        add("menu|" + command, [this, read](const std::string& window, const Json& arguments) -> Task<Json> {
            co_return read(CO_TRY(find_own(entries, window, arguments))->second);
        });
    };
    read_out("text", [](const Entry& entry) { return entry.look.label; });
    read_out("is_enabled", [](const Entry& entry) { return entry.look.enabled; });
    read_out("is_checked", [](const Entry& entry) { return entry.look.checked.value_or(false); });
    auto change = [this, add](std::string command, auto write) {
        add("menu|" + command, [this, write](const std::string& window, const Json& arguments) -> Task<Json> {
            write(CO_TRY(find_own(entries, window, arguments))->second, arguments);
            show_icons();
            co_return nullptr;
        });
    };
    change("set_text",
           [](Entry& entry, const Json& arguments) { entry.look.label = text_at(arguments, "text"); });
    change("set_enabled",
           [](Entry& entry, const Json& arguments) { entry.look.enabled = flag_at(arguments, "enabled"); });
    change("set_checked", [](Entry& entry, const Json& arguments) {
        if (entry.look.checked) entry.look.checked = flag_at(arguments, "checked");
    });
    change("set_accelerator",
           [](Entry& entry, const Json& arguments) { entry.keys = text_at(arguments, "accelerator"); });
    add("menu|set_icon", [this](const std::string& window, const Json& arguments) -> Task<Json> {
        auto entry = CO_TRY(find_own(entries, window, arguments));
        entry->second.look.icon_png = CO_TRY(picture_png(window, arguments));
        show_icons();
        co_return nullptr;
    });
}

void PageObjects::add_tray_commands(const std::function<void(std::string command, Work work)>& add) {
    add("tray|new", [this](const std::string& window, const Json& arguments) -> Task<Json> {
        const Json* given = member(arguments, "options");
        const Json options = given ? *given : Json::object();
        CO_TRY(check_object_limit());
        PanelIcon icon{.window = window};
        icon.look.icon_png = CO_TRY(picture_png(window, options));
        icon.look.tooltip = text_at(options, "tooltip");
        if (member(options, "menu")) icon.menu = CO_TRY(find_own(entries, window, options, "menu"))->first;
        auto number = ++last_number;
        icon.id = optional_text_at(options, "id").value_or(std::to_string(number));
        show(icons.emplace(number, std::move(icon)).first->second, number);
        co_return Json{number, icons.at(number).id};
    });
    auto find = [this](const std::string& window, const Json& arguments) {
        return std::ranges::find_if(icons, [&, id = text_at(arguments, "id")](auto& entry) {
            return entry.second.window == window && entry.second.id == id;
        });
    };
    add("tray|get_by_id", [this, find](const std::string& window, const Json& arguments) -> Task<Json> {
        auto found = find(window, arguments);
        co_return found == icons.end() ? Json() : Json(found->first);
    });
    add("tray|remove_by_id", [this, find](const std::string& window, const Json& arguments) -> Task<Json> {
        auto found = find(window, arguments);
        if (found == icons.end()) co_return nullptr;
        auto number = found->first;
        icons.erase(found);
        co_await windows.desktop.set_tray(std::to_string(number), std::nullopt);
        co_return nullptr;
    });
    auto change = [this, add](std::string command, auto write) {
        add("tray|" + command, [this, write](const std::string& window, const Json& arguments) -> Task<Json> {
            auto icon = CO_TRY(find_own(icons, window, arguments));
            CO_TRY(write(icon->second, arguments));
            show(icon->second, icon->first);
            co_return nullptr;
        });
    };
    auto set_picture = [this](PanelIcon& icon, const Json& arguments) -> Result<> {
        icon.look.icon_png = TRY(picture_png(icon.window, arguments));
        return {};
    };
    change("set_icon", set_picture);
    change("set_icon_with_as_template", set_picture);
    change("set_tooltip", [](PanelIcon& icon, const Json& arguments) -> Result<> {
        icon.look.tooltip = text_at(arguments, "tooltip");
        return {};
    });
    change("set_menu", [this](PanelIcon& icon, const Json& arguments) -> Result<> {
        icon.menu =
            member(arguments, "menu") ? TRY(find_own(entries, icon.window, arguments, "menu"))->first : 0;
        return {};
    });
    change("set_visible", [](PanelIcon& icon, const Json& arguments) -> Result<> {
        icon.visible = flag_at(arguments, "visible");
        return {};
    });
    // These commands do nothing: the panels of this desktop show no text beside an icon, do not colour it,
    // and decide themselves how its menu opens.
    for (auto command :
         {"set_title", "set_icon_as_template", "set_show_menu_on_left_click", "set_temp_dir_path"})
        change(command, [](auto&, auto&) -> Result<> { return {}; });
}

Task<Json> PageObjects::add_picture(std::string window, std::string file) {
    const auto pixels = *co_await windows.runtime.on_pool([&] { return pixel_count(file); });
    if (pixels == 0 || pixels > most_small_pixels) co_return fail("not a picture, or too large");
    auto image = CO_TRY(co_await painter.pixels(file));
    co_return keep_picture(window, CO_TRY(co_await windows.runtime.on_pool(
                                       [&] { return image.convertToFormat(QImage::Format_RGBA8888); })));
}

Result<Json> PageObjects::keep_picture(const std::string& window, QImage image) {
    TRY(check_object_limit());
    pictures.emplace(++last_number, Picture{window, std::move(image)});
    return last_number;
}

// Returns the picture that the argument "icon" names, as a PNG. "" = there is no such argument.
Result<std::string> PageObjects::picture_png(const std::string& window, const Json& arguments) {
    if (!member(arguments, "icon")) return "";
    return png_of(TRY(find_own(pictures, window, arguments, "icon"))->second.image);
}

Result<> PageObjects::put_entries(const std::string& window, const Json& arguments, std::size_t place) {
    auto menu = TRY(find_own(entries, window, arguments));
    auto added = integers_at(arguments, "items");
    for (Number number : added) {
        TRY(find_own(entries, window, {{"rid", number}}));
        auto has_it = [&](auto& other) { return std::ranges::count(other.second.entries, number) > 0; };
        if (std::ranges::count(added, number) > 1 || std::ranges::any_of(entries, has_it))
            return fail("An entry has one place");
        if (holds(number, menu->first)) return fail("A menu cannot hold itself");
    }
    auto& list = menu->second.entries;
    list.insert(list.begin() + std::ptrdiff_t(std::min(place, list.size())), added.begin(), added.end());
    return {};
}

Result<> PageObjects::check_object_limit() const {
    if (pictures.size() + entries.size() + icons.size() < 1000) return {};
    return fail("Too many resources: close some");
}

bool PageObjects::holds(Number outer, Number inner) const {
    auto found = entries.find(outer);
    return outer == inner ||
           (found != entries.end() &&
            std::ranges::any_of(found->second.entries, [&](Number next) { return holds(next, inner); }));
}

Json PageObjects::reference(Number number) const {
    auto found = entries.find(number);
    return found == entries.end() ? Json() : Json{number, found->second.id, found->second.kind};
}

std::vector<MenuItem> PageObjects::menu_items(Number menu) const {
    std::vector<MenuItem> items;
    auto found = entries.find(menu);
    if (found == entries.end()) return items;
    for (Number number : found->second.entries) {
        auto entry = entries.find(number);
        if (entry == entries.end()) continue;
        MenuItem item = entry->second.look;
        if (!entry->second.keys.empty()) item.label += "\t" + entry->second.keys;
        item.submenu = menu_items(number);
        if (item.submenu.empty() && !item.separator) item.id = std::to_string(number);
        items.push_back(std::move(item));
    }
    return items;
}

Json PageObjects::choose(Number number) {
    auto found = entries.find(number);
    if (found == entries.end()) return nullptr;
    Entry& entry = found->second;
    if (entry.look.checked) entry.look.checked = !*entry.look.checked;
    tell(entry.window, "menu:chosen", {{"id", entry.id}, {"rid", number}});
    return entry.id;
}

void PageObjects::show(const PanelIcon& icon, Number number) {
    std::optional<Tray> look;
    if (icon.visible) look = Tray{icon.look.icon_png, icon.look.tooltip, menu_items(icon.menu)};
    windows.runtime.spawn([this, number, look = std::move(look)]() -> Task<> {
        co_await windows.desktop.set_tray(std::to_string(number), look);
        co_return Result<>();
    });
}

void PageObjects::show_icons() {
    for (const auto& [number, icon] : icons)
        if (icon.visible && icon.menu) show(icon, number);
}

void PageObjects::follow_tray_event(const TrayEvent& event) {
    auto icon = icons.find(std::atoll(event.tray.c_str()));
    if (icon == icons.end()) return;
    if (event.kind == TrayEvent::Kind::item_chosen) {
        choose(std::atoll(event.item.c_str()));
        return show_icons();
    }
    tell(icon->second.window, "tray:clicked",
         {{"id", icon->second.id}, {"double", event.kind == TrayEvent::Kind::double_clicked}});
}

void PageObjects::forget_page(const std::string& window) {
    auto is_its = [&](auto& entry) { return entry.second.window == window; };
    for (auto& [number, icon] : icons)
        if (icon.window == window) {
            icon.visible = false;
            show(icon, number);
        }
    std::erase_if(icons, is_its);
    std::erase_if(entries, is_its);
    std::erase_if(pictures, is_its);
}

}  // namespace kq
