/*
 * Registers the channel requests, the window in which a channel is created or edited, and the
 * window for a channel's description. Creating and editing share one window entry, and `adapt`
 * picks the title from the request's mode.
 */
#include "base/text.h"
#include "base/translations.h"
#include "features/channels/channel_description.h"
#include "features/channels/channels.h"
#include "features/features.h"
#include "features/program.h"

namespace kq {

void add_channels(Program& program) {
    add_channel_requests(program.router, program.get<Info>());
    program.windows.add({.label = "channel-edit",
                         .size = {680, 460},
                         .minimum = {560, 340},
                         .title = "channelEdit.editTitle",
                         .parameters = {"mode", "channelId", "parentChannelId", {"name", text_at}},
                         .for_server = true,
                         .background = "#28282e",
                         .adapt = [](WindowRequest& opening, const IpcRequest& request) {
                             // The name matters only for editing: one that is blank becomes empty
                             // after trimming, and the title then shows "…" in its place. The
                             // title for "create" contains no name.
                             auto name = trimmed_text_at(request.payload, "name");
                             if (request.text("mode") == "create")
                                 opening.title_key = "channelEdit.createTitle";
                             else
                                 opening.title = lookup_translation("channelEdit.editTitle",
                                                                    {{"name", name.empty() ? "…" : name}});
                             opening.size_if_open = {820, 560};
                         }});
    add_description_window(program.router, program.windows);
}

}  // namespace kq
