#pragma once

#include <optional>
#include <string>
#include <string_view>

class QUrl;

namespace kq {

// An address, or what leads on from one, in the words of others; empty when it is longer than any honest one.
// Every text from outside is read here: Qt sorts the accents of a host one by one, which can take minutes.
QUrl read_address(std::string_view text);
bool has_endless_host(std::string_view address);

// The scheme of an absolute address in lower case ("https"); "" when the text is no address. The only part of
// a foreign address that may go into the log.
std::string address_scheme(std::string_view text);

// Whether this leads to a page or a file on the web: http or https, and a host.
bool is_web_address(const QUrl& address);
bool is_web_address(std::string_view text);

// An http or https address in its normal form; none for everything else and for addresses of this very
// computer, whatever their spelling: programs that listen here trust who reaches them.
std::optional<std::string> outside_web_address(std::string_view text);

// Whether somebody who loads this address may reach a program on this computer. What needs no network, as
// "data:" and "blob:", does not; what nobody can read counts as if it did.
bool reaches_this_computer(std::string_view address);

// An http address of this computer, as "127.0.0.1", "localhost" or "[::1]", in its normal form; none for
// everything else.
std::optional<std::string> local_page_address(std::string_view text);

// Nobody on the way can read or change what goes to and fro: https, or http to this very computer.
bool is_secret_way(std::string_view address);

std::string address_host(std::string_view text);  // as the network knows it: "xn--mnchen-3ya.example"

// A mail address, or none yet, with subject and text at most, since mail programs also attach files, hide
// recipients and so on when a link says so; none for what is no mail address.
std::optional<std::string> plain_mail_address(std::string_view text);

// How far away a machine is: nearer ones trust who reaches them.
enum class Reach { this_computer, own_network, internet };
// Of an IP address, "192.0.2.1" or "2001:db8::1"; anything else counts as the nearest.
Reach reach_of(std::string_view address);

}  // namespace kq
