#include "connection/connect_link.h"

#include <gtest/gtest.h>

namespace kq {
namespace {

TEST(ConnectLink, AddressComesFromTheHostAndThePort) {
    for (auto& [link, address] : std::vector<std::pair<std::string, std::string>>{
             {"tkqserver://Voice.example.org", "Voice.example.org"},
             {"  HW3SERVER://host:9987/path?x=1 ", "host:9987"},
             {"ostclient://[::1]:9987", "[::1]:9987"},
             {"ostclient://[::1]junk", "::1"},
             {"ostclient://[::1]?port=9987", "[::1]:9987"},
             {"ostclient://[10.0.0.1]:9987", "10.0.0.1:9987"},
             {"ostclient://2001:db8::1?port=5", "2001:db8::1"},
             {"fnm2server://host:?port=5", "host:5"},
             {"fnm2server://host:1?port=5", "host:1"},
             {"fnm2server://host:abc?port=x", "host:abc:x"},
             {"tlv2server://host#a/b", "host#a"},
         }) {
        auto parsed = parse_connect_link(link);
        ASSERT_TRUE(parsed) << link;
        EXPECT_EQ(parsed->address, address) << link;
    }
    for (auto text : {"", " ", "https://example.org", "tkqserver:host", "tkqserver://", "tkqserver://?port=1",
                      "tkqserver://[::1", "tkqserverx://host"})
        EXPECT_FALSE(parse_connect_link(text)) << text;
    EXPECT_TRUE(is_connect_link(" TkqServer:host"));
}

TEST(ConnectLink, OptionsHaveSeveralNamesAndAnyBytes) {
    auto link = parse_connect_link(
        " tkqserver://h/"
        "?NICK=a+b%20c&&password=&serverpassword=%70w%zz%4&cid=7&cpw=%20&channel%70assword=%FF&token=%2b#"
        "nick=x ");
    ASSERT_TRUE(link);
    EXPECT_EQ(connect_link_json(*link), (Json{{"address", "h"},
                                              {"nickname", "a+b c"},
                                              {"password", "pw%zz%4"},
                                              {"defaultChannel", "7"},
                                              {"channelPassword", "\xef\xbf\xbd"},
                                              {"privilegeKey", "+"},
                                              {"raw", link->raw}}));
    EXPECT_TRUE(link->raw.starts_with("tkqserver://h/?NICK=a+b") && link->raw.ends_with("#nick=x"));
    link = parse_connect_link("tkqserver://h?password=&password=x");
    EXPECT_TRUE(connect_link_json(*link).at("password").is_null());
}

}  // namespace
}  // namespace kq
