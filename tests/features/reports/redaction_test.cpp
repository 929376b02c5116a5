/*
 * Checks that private data is removed from logs before they go into a report, while the rest stays
 * readable. A RedactionContext carries the home folder's pattern and the numbers given to servers
 * and addresses, so one context must serve all texts in which equal names should get equal
 * numbers. redact_text() replaces parts of a text, redact_log_text() also drops whole entries, and
 * shorten_log_for_report() limits the size.
 */
#include "features/reports/redaction.h"

#include <gtest/gtest.h>

#include <ctime>

namespace kq {
namespace {

struct Case {
    std::string_view line, redacted;
};

void expect_redacted(std::string_view home, std::initializer_list<Case> cases) {
    for (auto& [line, redacted] : cases) {
        // Each case gets a new context, so its numbers start at 1 and do not depend on the cases
        // before it.
        RedactionContext context = new_redaction_context(home);
        EXPECT_EQ(redact_text(context, line), redacted) << line;
    }
}

TEST(Redaction, LeavesNoSecretAndNobodysAddress) {
    expect_redacted(
        "/srv/people/jörg",
        {
            // Lines from this program's own log.
            {"[license] check failed (input=the club:9987): Could not resolve host: services.example.museum",
             "[license] check failed (input=<server-1>:9987): Could not resolve host: <server-2>"},
            {"[server-list] Failed to connect to müller.example.berlin port 443 after 3 ms",
             "[server-list] Failed to connect to <server-1> port 443 after 3 ms"},
            {"[audio] input alsa_input.pci-0000_00_1f.3 @ 48000 Hz × 2",
             "[audio] input alsa_input.pci-0000_00_1f.3 @ 48000 Hz × 2"},
            {"[main] /srv/people/jörg/.local/share/settings.json is damaged",
             "[main] <home>/.local/share/settings.json is damaged"},
            {"[main] file:///srv/people/j%C3%B6rg/a.txt, /srv/people/jörgen/b.txt",
             "[main] file://<home>/a.txt, /srv/people/jörgen/b.txt"},
            {"opened /home/ann/x.log, /run/media/ann/x.wav and C:\\Users\\Bob\\AppData\\x",
             "opened <home>/x.log, <home>/x.wav and <home>\\AppData\\x"},
            {"[open-external] tkqserver://voice.example.org?password=a%20b&token=abc+/=&nick=Ann",
             "[open-external] tkqserver://<server-1>?password=<removed>&token=<removed>&nick=Ann"},
            {"command login failed: client_login_password=\"two words\" server_password='x y' api_key=1",
             "command login failed: client_login_password=<removed> server_password=<removed> "
             "api_key=<removed>"},
            {R"([ui] {"password": "two \"or\" three words", "channelPassword":"x", "privilegeKey": "k", "port": 1})",
             R"([ui] {"password": <removed>, "channelPassword":<removed>, "privilegeKey": <removed>, "port": 1})"},
            {"init hwid=0123456789abcdef0123456789abcdef,fedcba9876543210fedcba9876543210 sent", "init sent"},
            {R"({"hwid": "12ab,34cd"} and 0123456789abcdef0123456789abcdef,fedcba9876543210fedcba9876543210)",
             R"({"} and )"},
            {"connecting to Example.COM:9987, again example.com",
             "connecting to <server-1>:9987, again <server-1>"},
            {"DNS lookup failed; DNS   voice.example.org", "DNS lookup failed; DNS <server-1>"},
            {"https://ann:pw@example.org/path https://ann@10.0.0.1/path",
             "https://<server-1>/path https://<ip-1>/path"},
            {"kq://app.example.org/ devtools://example/x", "kq://app.example.org/ devtools://example/x"},
            {"10.0.0.1 then ::1 then fe80::1%eth0 at [::1]:8080",
             "<ip-3> then <ip-1> then <ip-2> at [<ip-1>]:8080"},
            {"12:34:56 aa:bb:cc:dd:ee:ff 999.1.2.3 10.0.0.01",
             "12:34:56 aa:bb:cc:dd:ee:ff 999.1.2.3 10.0.0.01"},
            {"server=unknown host=? address=0 address=voice.example.com:9987 host: 'Example.com'",
             "server=unknown host=? address=0 address=<server-1>:9987 host: '<server-2>'"},
            {"(input=1.2.3.4) address=1.2.3.4 input=\"my server\"",
             "(input=<server-1>) address=<ip-1> input=<server-2>"},
            {"https://example.com./x", "https://<server-1>./x"},
        });
    // For a Windows path, neither the case nor the direction of the slashes matters. "anna" is
    // another folder and stays.
    expect_redacted("D:\\Profiles\\ann",
                    {{"d:/profiles/ann/a.txt D:\\Profiles\\anna", "<home>/a.txt D:\\Profiles\\anna"}});
    // An empty path or the root of a drive gives no pattern. As a home folder, "/" would match the
    // start of every absolute path.
    for (auto home : {"", "/", "C:", "C:\\"}) EXPECT_FALSE(new_redaction_context(home).home_pattern) << home;
}

TEST(Redaction, LeavesOutWholeEntries) {
    auto entry = [](std::string text) { return "[2026-03-01 14:02:03.117] [INFO] " + text + "\n"; };
    RedactionContext context = new_redaction_context("");
    // Three entries disappear: the hwid fingerprint, the upload together with its second line, and
    // the blacklist entry with "->". The blacklist entry that only gives a count stays. The last
    // line has no header and belongs to that kept entry, so it stays as well, and its server gets
    // the same number as before.
    EXPECT_EQ(redact_log_text(entry("hwid fingerprint 1234abcd (per-install)") + entry("one example.org") +
                                  entry("[ft] upload of holiday.jpg") + "more of it\n" +
                                  entry("[voip-blacklist] a -> b") +
                                  entry("[voip-blacklist] loaded 3 entries") + "  and example.org",
                              context),
              entry("one <server-1>") + entry("[voip-blacklist] loaded 3 entries") + "  and <server-1>");
    EXPECT_EQ(redact_log_text(entry("kept"), context), entry("kept"));
}

TEST(Redaction, ReadsAnEndlessLineInNoTime) {
    // Each of the 250,000 repetitions looks like the start of an address. A search that reads on
    // to the end of the line from every one of them takes quadratic time.
    std::string line;
    while (line.size() < 1'000'000) line += "a://";
    RedactionContext context = new_redaction_context("");
    auto start = std::clock();  // CPU time, which other programs do not affect
    // The redaction must also deliver a result; giving up on such a line would be quick as well.
    EXPECT_TRUE(redact_text(context, line));
    // With a slow regular expression, this text once took several minutes.
    EXPECT_LT(std::clock() - start, 20 * CLOCKS_PER_SEC);
}

TEST(Redaction, KeepsTheEndOfALongLog) {
    // 10 MiB is a multiple of the 8 bytes in a line, so the loop ends exactly at the limit, where
    // nothing may be cut off.
    constexpr std::size_t limit = 10 << 20;
    std::string lines;
    while (lines.size() < limit) lines += "0123456\n";
    EXPECT_EQ(shorten_log_for_report(lines), lines);
    // One byte too many. The note at the top counts towards the limit, so more than this byte has
    // to go.
    auto shortened = shorten_log_for_report("x" + lines);
    EXPECT_LE(shortened.size(), limit);
    // The text is cut at the start of a line, which costs at most 7 bytes more than necessary with
    // lines of 8 bytes.
    EXPECT_GT(shortened.size(), limit - 10);
    EXPECT_TRUE(
        shortened.starts_with("[log shortened: only the end of this session is included]\n0123456\n"));
}

}  // namespace
}  // namespace kq
