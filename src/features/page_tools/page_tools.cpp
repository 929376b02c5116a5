#include "desktop/assets.h"
#include "features/features.h"
#include "features/page_tools/file_requests.h"
#include "features/page_tools/menu_requests.h"
#include "features/page_tools/page_commands.h"
#include "features/program.h"
#include "features/windows/answer_later.h"
#include "features/windows/links.h"

namespace kq {

void add_page_tools(Program& program) {
    add_file_requests(program.router, program.runtime, program.desktop);
    add_menu_requests(program.router, program.runtime, program.desktop,
                      program.read_asset("/sprite.svg").value_or(""));

    program.router.add("app:open-external", [&program](IpcRequest& request) -> Task<Json> {
        if (request.payload.is_string()) open_outside(program.desktop, request.payload.get<std::string>());
        co_return nullptr;
    });

    auto& commands = program.keep<PageCommands>(program.windows, program.get<ConnectLinks>());
    program.windows.door->command = [&](IpcRequest command, auto answer) {
        answer_later(
            program.runtime,
            commands.call(std::move(command.window), std::move(command.channel), std::move(command.payload)),
            std::move(answer));
    };
    program.windows.follow_trays([&](const TrayEvent& event) {
        if (!event.tray.empty()) commands.follow_tray_event(event);
    });
}

}  // namespace kq
