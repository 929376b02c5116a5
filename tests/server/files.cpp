#include "server/files.h"

#include "base/text.h"
#include "server/commands.h"

namespace kq {
namespace {

constexpr std::size_t key_size = 32;
constexpr std::size_t largest_file = 256 << 20;
constexpr seconds patience(30);

const Refusal no_file{2051, "file not found"};
const Refusal no_transfers{2054, "no file transfers on this server"};

FileStore::Place place_in(CommandCall& call, const char* name = "name") {
    return {number_of(call.params, "cid"),
            file_path(text_of(call.params, "path"), text_of(call.params, name))};
}

// The files of a channel are as closed as the channel.
Refusal admit_to_files(CommandCall& call) {
    auto id = number_of(call.params, "cid");
    if (!id) return ok;
    auto channel = call.server.world.channels.find(id);
    if (channel == call.server.world.channels.end()) return no_channel;
    auto& properties = channel->second.properties;
    if (text_of(properties, "channel_flag_password") == "1" &&
        text_of(properties, "channel_password") != text_of(call.params, "cpw"))
        return {781, "invalid channel password"};
    return ok;
}

Refusal file_list(CommandCall& call) {
    if (auto refusal = admit_to_files(call); refusal.id) return refusal;
    auto cid = number_of(call.params, "cid");
    auto folder = file_path(text_of(call.params, "path"));
    // Icons lie in the top folder and are listed as if they had one of their own.
    bool icons = !cid && folder == "/icons";
    auto prefix = icons ? "/icon_" : folder == "/" ? folder : folder + "/";
    std::vector<PropertyMap> rows;
    for (auto& [place, file] : call.server.files.files) {
        if (place.first != cid || !place.second.starts_with(prefix)) continue;
        auto name = place.second.substr(icons ? 1 : prefix.size());
        if (name.contains('/')) continue;
        rows.push_back({{"cid", std::to_string(cid)},
                        {"path", text_of(call.params, "path")},
                        {"name", name},
                        {"size", std::to_string(file.bytes.size())},
                        {"datetime", std::to_string(file.time)},
                        {"type", file.is_directory ? "0" : "1"}});
    }
    if (rows.empty()) return no_result;
    call.server.answer(call.client, "notifyfilelist", rows);
    call.server.tell(call.client,
                     build_command_text("notifyfilelistfinished", {{"cid", std::to_string(cid)},
                                                                   {"path", text_of(call.params, "path")}}));
    return ok;
}

Refusal create_directory(CommandCall& call) {
    if (auto refusal = admit_to_files(call); refusal.id) return refusal;
    auto place = place_in(call, "dirname");
    if (call.server.files.files.contains(place)) return {2050, "file already exists"};
    call.server.files.files[place] = {"", true, call.server.wall_time()};
    return ok;
}

// The file itself and, for a folder, what lies in it.
std::vector<FileStore::Place> file_tree(FileStore& store, const FileStore::Place& place) {
    std::vector<FileStore::Place> found;
    for (auto& [other, file] : store.files)
        if (other == place || (other.first == place.first && other.second.starts_with(place.second + "/")))
            found.push_back(other);
    return found;
}

Refusal delete_file(CommandCall& call) {
    if (auto refusal = admit_to_files(call); refusal.id) return refusal;
    auto doomed = file_tree(call.server.files, place_in(call));
    for (auto& place : doomed) call.server.files.files.erase(place);
    return doomed.empty() ? no_file : ok;
}

Refusal rename_file(CommandCall& call) {
    if (auto refusal = admit_to_files(call); refusal.id) return refusal;
    auto& files = call.server.files.files;
    auto from = place_in(call, "oldname"), to = place_in(call, "newname");
    if (files.contains(to)) return {2050, "file already exists"};
    auto moving = file_tree(call.server.files, from);
    for (auto& place : moving) {
        auto file = files.extract(place);
        file.key().second = to.second + place.second.substr(from.second.size());
        files.insert(std::move(file));
    }
    return moving.empty() ? no_file : ok;
}

Refusal start_transfer(CommandCall& call, std::optional<std::size_t> upload_size) {
    if (auto refusal = admit_to_files(call); refusal.id) return refusal;
    auto& store = call.server.files;
    if (!store.listener) return no_transfers;
    auto place = place_in(call);
    auto file = store.files.find(place);
    if (!upload_size && (file == store.files.end() || file->second.is_directory)) return no_file;
    if (upload_size && *upload_size > largest_file) return {2058, "file too large"};
    PropertyMap ticket{{"clientftfid", text_of(call.params, "clientftfid")},
                       {"serverftfid", "1"},
                       {"ftkey", store.issue({place, upload_size, call.server.wall_time()})},
                       {"port", std::to_string(store.listener->port())},
                       {"proto", "1"}};
    if (upload_size)
        ticket.emplace("seekpos", "0");
    else
        ticket.emplace("size", std::to_string(file->second.bytes.size()));
    call.server.answer(call.client, upload_size ? "notifystartupload" : "notifystartdownload", {ticket});
    return ok;
}

}  // namespace

const Actions file_commands = {
    {"ftcreatedir", create_directory},
    {"ftdeletefile", delete_file},
    {"ftgetfilelist", file_list},
    {"ftinitdownload", [](CommandCall& call) { return start_transfer(call, {}); }},
    {"ftinitupload", [](CommandCall& call) { return start_transfer(call, number_of(call.params, "size")); }},
    {"ftrenamefile", rename_file},
};

std::string file_path(std::string_view folder, std::string_view name) {
    std::string path;
    for (auto part : {folder, name})
        for (auto step : split(part, '/'))
            if (!step.empty()) path += "/" + std::string(step);
    return path.empty() ? "/" : path;
}

std::string FileStore::issue(Ticket ticket) {
    auto key = std::to_string(tickets.size() + 1);
    key.insert(0, key_size - key.size(), 'k');
    while (tickets.contains(key)) ++key[0];
    tickets[key] = std::move(ticket);
    return key;
}

Task<> FileStore::serve(Runtime& runtime, TcpStream stream) {
    auto read = [&](std::size_t size) -> Task<std::string> {
        std::string bytes;
        while (bytes.size() < size) {
            auto more = CO_TRY(co_await stream.read(std::min<std::size_t>(size - bytes.size(), 65'536),
                                                    runtime.now() + patience));
            if (more.empty()) co_return fail("file transfer ended early");
            bytes += more;
        }
        co_return bytes;
    };
    auto ticket = tickets.extract(CO_TRY(co_await read(key_size)));
    if (ticket.empty()) co_return fail("file transfer without a ticket");
    auto& [place, upload_size, time] = ticket.mapped();
    if (upload_size) {
        files[place] = {CO_TRY(co_await read(*upload_size)), false, time};
    } else {
        auto bytes = files[place].bytes;
        CO_TRY(co_await stream.write(bytes, runtime.now() + patience));
    }
    co_return Result<>();
}

}  // namespace kq
