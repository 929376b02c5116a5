/*
 * Turns the counters that describe a connection into JSON, once for a person and once for the
 * server itself. Property names are put together from a beginning in the table of counters and an
 * ending for the kind of traffic, so one table serves both views. For a person there is one object
 * for each kind of traffic and one for the total. For the server the totals stand directly in the
 * result, next to texts from the session. In a person's traffic, -1 marks an unknown number and
 * has to survive every calculation.
 */
#include "features/info/connection_view.h"

#include <cmath>

#include "session/properties.h"
#include "session/publication.h"

namespace kq {
namespace {

// The counters of network traffic. The first text is the counter's name in the data for pages. The second
// text is the beginning of its name in the protocol. That name ends with the kind of traffic, like "speech".
constexpr std::pair<const char*, const char*> counters[] = {
    {"packetsReceived", "connection_packets_received_"},
    {"packetsSent", "connection_packets_sent_"},
    {"bytesReceived", "connection_bytes_received_"},
    {"bytesSent", "connection_bytes_sent_"},
    {"bandwidthReceivedLastSecond", "connection_bandwidth_received_last_second_"},
    {"bandwidthSentLastSecond", "connection_bandwidth_sent_last_second_"},
    {"bandwidthReceivedLastMinute", "connection_bandwidth_received_last_minute_"},
    {"bandwidthSentLastMinute", "connection_bandwidth_sent_last_minute_"}};
// Each text is both the ending of the property names and the key in the person's view. "total" is
// not in the list, because the sum over this list would then count traffic twice.
constexpr std::array kinds = {"speech", "keepalive", "control"};

// Some servers send packet loss as a fraction, others in percent. A value up to 1 is a fraction.
double percent(double loss) {
    // 0.02 becomes 2 and 5 stays 5, but exactly 1 becomes 100. The marker -1 must not get here, as
    // it would become -100.
    return loss > 1 ? loss : loss * 100;
}

// `kind` is only used as the end of property names, so "total" works here as well as the entries
// of `kinds`.
Json traffic(const PropertyMap& connection, const std::string& kind) {
    auto loss = [&](const std::string& way) {
        // Builds names like "connection_server2client_packetloss_speech".
        auto share = number_of(connection, "connection_" + way + "_packetloss_" + kind, -1);
        return share < 0 ? -1 : percent(share);
    };
    auto incoming = loss("server2client"), outgoing = loss("client2server");
    // The total is the mean of both directions: 2 and 4 give 3. If one direction is unknown, the
    // total is -1 too, because a mean with -1 in it would look like a real value.
    Json view{{"packetLossIncomingPercent", json_number(incoming)},
              {"packetLossOutgoingPercent", json_number(outgoing)},
              {"packetLossTotalPercent",
               json_number(incoming < 0 || outgoing < 0 ? -1 : (incoming + outgoing) / 2)}};
    for (auto [key, property] : counters) view[key] = json_number(number_of(connection, property + kind, -1));
    return view;
}

// The sum of all kinds of traffic. The counters are added up here, but the total packet loss comes from the
// server.
Json total_traffic(const PropertyMap& connection) {
    // Takes the packet loss from here. The counters that this call fills in are all replaced in
    // the loop below.
    Json total = traffic(connection, "total");
    for (auto [key, property] : counters) {
        // Starts as unknown, and the first known counter lifts it to 0 before adding. So 100,
        // unknown and 20 give 120, a single known 0 gives 0, and three unknown counters leave -1.
        double sum = -1;
        for (std::string kind : kinds)
            if (auto count = number_of(connection, property + kind, -1); count >= 0)
                sum = std::max(sum, 0.0) + count;
        total[key] = json_number(sum);
    }
    return total;
}

std::string address(const PropertyMap& connection) {
    auto ip = prop_text(connection, "connection_client_ip");
    auto port = integer_of(connection, "connection_client_port");
    // Without a usable port the IP stands alone, and without an IP the result is empty even if the
    // port is known.
    return ip.empty() || port < 1 ? ip : ip + ":" + std::to_string(port);
}

}  // namespace

Json client_connection_view(std::int64_t clid, const PropertyMap& connection, const PropertyMap& server) {
    // Reads the second name only if the first property is absent, not if its value is 0. Negative
    // values become 0, so these fields never show the -1 that the traffic counters use.
    auto positive = [&](const char* key, const char* instead = "") {
        return json_number(std::max(number_of(connection, connection.contains(key) ? key : instead), 0.0));
    };
    // What counts is whether one of these properties is present, not its value. Traffic counters
    // alone are not enough for a view.
    if (!connection.contains("connection_ping") && !connection.contains("client_ping") &&
        !connection.contains("connection_connected_time") && !connection.contains("client_idle_time") &&
        !connection.contains("client_month_bytes_downloaded"))
        return nullptr;
    auto nickname = prop_text(connection, "client_nickname");
    Json view{{"clientId", clid},
              {"nickname", nickname.empty() ? "Client " + std::to_string(clid) : nickname},
              {"connectedTimeMs", positive("connection_connected_time")},
              {"idleTimeMs", positive("connection_idle_time", "client_idle_time")},
              {"pingMs", positive("connection_ping", "client_ping")},
              {"pingDeviationMs", positive("connection_ping_deviation")},
              {"address", address(connection)},
              {"total", total_traffic(connection)},
              {"filetransferBandwidthReceived",
               json_number(number_of(connection, "connection_filetransfer_bandwidth_received", -1))},
              {"filetransferBandwidthSent",
               json_number(number_of(connection, "connection_filetransfer_bandwidth_sent", -1))},
              {"monthBytesDownloaded", positive("client_month_bytes_downloaded")},
              {"monthBytesUploaded", positive("client_month_bytes_uploaded")},
              {"downloadQuota", limit_of(server, "virtualserver_download_quota")},
              {"uploadQuota", limit_of(server, "virtualserver_upload_quota")}};
    // Adds the objects "speech", "keepalive" and "control" beside "total".
    for (auto kind : kinds) view[kind] = traffic(connection, kind);
    return view;
}

// The texts come from the session and the numbers from `connection`. Here no -1 is passed as the
// fallback for a missing number, unlike in the person's view.
Json server_connection_view(const Tab& tab, const PropertyMap& connection) {
    const Session& session = tab.session;
    auto number = [&](const std::string& key) { return json_number(number_of(connection, key)); };
    auto uptime = server_uptime_secs(tab);
    Json view{
        {"name", session.server_name.empty() ? session.label : session.server_name},
        {"version", session.server_version},
        {"platform", session.server_platform.empty() ? "Unbekannt" : session.server_platform},
        {"license", session.license},
        {"uptime", uptime ? duration_text(*uptime) : "Unbekannt"},
        {"address", session.address},
        {"pingMs", number("connection_ping")},
        {"packetLossPercent", json_number(percent(number_of(connection, "connection_packetloss_total")))},
        {"filetransferBandwidthReceived", number("connection_filetransfer_bandwidth_received")},
        {"filetransferBandwidthSent", number("connection_filetransfer_bandwidth_sent")},
        {"filetransferBytesReceived", number("connection_filetransfer_bytes_received_total")},
        {"filetransferBytesSent", number("connection_filetransfer_bytes_sent_total")}};
    // These totals are taken as the server sends them and are not added up by kind. The conversion
    // to `std::string` is needed because two plain C strings cannot be joined with `+`.
    for (auto [key, property] : counters) view[key] = number(std::string(property) + "total");
    return view;
}

}  // namespace kq
