#pragma once

#include <optional>
#include <string>
#include <string_view>

class QUrl;

namespace kq {

// Parses a URL or a relative link. Returns an empty one if it is longer than any real URL. Always use this
// for URLs from outside: `QUrl` sorts the accents of a host name one by one, which can take minutes for a
// hostile URL.
QUrl read_address(std::string_view text);
bool has_endless_host(std::string_view address);

// Returns the scheme of an absolute URL in lower case ("https"), or "" if the text is not a URL. The log may
// contain only this part of a URL from outside.
std::string address_scheme(std::string_view text);

// Whether this is a URL of the web, with http or https and a host.
bool is_web_address(const QUrl& address);
bool is_web_address(std::string_view text);

// Returns an http or https URL in its normal form. Returns nullopt for everything else, and for URLs of this
// computer in any spelling, because programs on this computer trust everybody who can reach them.
std::optional<std::string> outside_web_address(std::string_view text);

// Whether loading this URL may reach a program on this computer. Returns false for URLs that need no network,
// such as "data:" and "blob:". Returns true if the URL cannot be parsed.
bool reaches_this_computer(std::string_view address);

// Returns an http URL of this computer ("127.0.0.1", "localhost" or "[::1]") in its normal form, and nullopt
// for everything else.
std::optional<std::string> local_page_address(std::string_view text);

// Whether the connection is safe from attackers in the network: https, or http to this computer.
bool is_secure_address(std::string_view address);

std::string address_host(std::string_view text);  // in the form for the network: "xn--mnchen-3ya.example"

// Returns a "mailto:" link that contains only the recipient, the subject and the text. Links can also make
// mail programs attach files or add hidden recipients, so everything else is removed. The recipient may be
// missing. Returns nullopt if the text is not such a link.
std::optional<std::string> plain_mail_address(std::string_view text);

// Where a computer is. Programs on this computer and in the user's own network need protection from pages on
// the internet, because these programs trust everybody who can reach them.
enum class Reach { this_computer, own_network, internet };
// Returns where the computer with this IP address is. The address looks like "192.0.2.1" or "2001:db8::1".
// Any other text counts as `this_computer`, to be safe.
Reach reach_of(std::string_view address);

}  // namespace kq
