#pragma once

#include <optional>
#include <string>
#include <string_view>

class QUrl;

namespace kq {

// Reads an address or a relative link. Empty if it is longer than any honest one. Every address from outside
// must be read with this: `QUrl` sorts the accents of a host one by one, which can take minutes.
QUrl read_address(std::string_view text);
bool has_endless_host(std::string_view address);

// The scheme of an absolute address in lower case ("https"); "" when the text is no address. The only part of
// a foreign address that may go into the log.
std::string address_scheme(std::string_view text);

// Whether this leads to a page or a file on the web: http or https, and a host.
bool is_web_address(const QUrl& address);
bool is_web_address(std::string_view text);

// An http or https address in its normal form. None for everything else, and for addresses of this very
// computer, whatever their spelling: programs that listen on this computer trust everybody who reaches them.
std::optional<std::string> outside_web_address(std::string_view text);

// Whether loading this address may reach a program on this computer. False for addresses that need no
// network, such as "data:" and "blob:"; true for addresses that cannot be read.
bool reaches_this_computer(std::string_view address);

// An http address of this computer, as "127.0.0.1", "localhost" or "[::1]", in its normal form; none for
// everything else.
std::optional<std::string> local_page_address(std::string_view text);

// Whether nobody on the way can read or change the traffic: https, or http to this very computer.
bool is_secret_way(std::string_view address);

std::string address_host(std::string_view text);  // as the network knows it: "xn--mnchen-3ya.example"

// A mail address ("mailto:") that keeps only its subject and text, because links can also make mail programs
// attach files, hide recipients and so on. The recipient may be missing. None if the text is no mail address.
std::optional<std::string> plain_mail_address(std::string_view text);

// How far away a machine is. Nearer machines trust everybody who reaches them.
enum class Reach { this_computer, own_network, internet };
// For an IP address, "192.0.2.1" or "2001:db8::1"; anything else counts as `this_computer`.
Reach reach_of(std::string_view address);

}  // namespace kq
