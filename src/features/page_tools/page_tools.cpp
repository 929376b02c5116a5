#include "desktop/assets.h"
#include "features/features.h"
#include "features/page_tools/file_requests.h"
#include "features/page_tools/menu_requests.h"
#include "features/page_tools/page_commands.h"
#include "features/program.h"
#include "features/windows/links.h"
#include "features/windows/main_window.h"
#include "features/windows/run_with_callback.h"

namespace kq {

void add_page_tools(Program& program) {
    add_file_requests(program.router, program.runtime, program.desktop);
    add_menu_requests(program.router, program.runtime, program.desktop, painter_of(program),
                      program.read_asset("/sprite.svg").value_or(""));

    program.router.add("app:open-external", [&program](IpcRequest& request) -> Task<Json> {
        if (!request.payload.is_string()) co_return nullptr;
        auto address = request.payload.get<std::string>();
        if (is_connect_link(address)) {
            program.get<ConnectLinks>().accept({address});
            CO_TRY(co_await focus_main_window(program.windows));
        } else {
            open_outside(program.runtime, program.desktop, address);
        }
        co_return nullptr;
    });

    // Copies a text for a page that is about to close. If the page copied the text itself, the clipboard
    // could be empty once the page is gone.
    program.router.add("app:copy-text", [&desktop = program.desktop](IpcRequest& request) -> Task<Json> {
        if (request.payload.is_string()) co_await desktop.copy_text(request.payload.get<std::string>());
        co_return nullptr;
    });

    auto& commands =
        program.keep<PageCommands>(program.windows, program.get<ConnectLinks>(), painter_of(program));
    program.windows.door->command = [&](IpcRequest command, auto answer) {
        run_with_callback(
            program.runtime,
            commands.call(std::move(command.window), std::move(command.channel), std::move(command.payload)),
            std::move(answer));
    };
    program.windows.follow_trays([&](const TrayEvent& event) {
        if (!event.tray.empty()) commands.follow_tray_event(event);
    });
}

}  // namespace kq
