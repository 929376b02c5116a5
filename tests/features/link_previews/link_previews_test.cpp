#include "features/features.h"
#include "features/link_previews/page_head.h"
#include "support/test_program.h"

namespace kq {
namespace {

TEST(PageHead, SaysWhatThePageIsAbout) {
    auto page = scan_link_preview(
        R"(<html><head><META PROPERTY="OG:Title" CONTENT="  K&auml;se &amp; Brot&#10;&#x41; ">
           <meta property=og:title content=later><meta name='twitter:image' content="https://x.example/">
           <meta property="og:image" content="../cover.png?a=1&amp;b=2"/><title>No</title></head>
           <meta name="description" content="not in the head">)",
        "https://www.www.news.example/a/b/c");
    EXPECT_EQ(page, Json({{"url", "https://www.www.news.example/a/b/c"},
                          {"title", "K&auml;se & Brot A"},
                          {"description", ""},
                          {"image", "https://www.www.news.example/a/cover.png?a=1&b=2"},
                          {"siteName", "news.example"}}));
}

TEST(PageHead, EachTextHasItsSecondChoice) {
    struct {
        const char *html, *key, *value;
    } cases[] = {
        {"<meta property=og:title content=''><title lang=en>\n A\t b </title>", "title", "A b"},
        {"<title>never closed", "title", ""},
        {"<meta name=description content='x'", "description", ""},
        {"<meta name=description content=one two>", "description", "one"},
        {"<meta name=description property='' content=x>", "description", ""},
        {"<meta property=og:site_name content=Site>", "siteName", "Site"},
        {"<meta property=og:image content=data:,x><meta name=twitter:image content=/b>", "image", ""},
    };
    for (auto [html, key, value] : cases)
        EXPECT_EQ(text_at(scan_link_preview(html, "http://a.example/"), key), value) << html;
}

TEST(PageHead, EntitiesAreReplacedOnce) {
    EXPECT_EQ(decode_html_entities("&lt;b&gt; &amp;lt; &#39;&#X41;&#65;&nbsp;&copy; &LT; &"),
              "<b> &lt; 'AA &copy; &LT; &");
    for (auto kept : {"&#xD800;", "&#x110000;", "&#99999999999;", "&#;", "&#x;", "&#6 5;", "&;"})
        EXPECT_EQ(decode_html_entities(kept), kept);
}

TEST(PageHead, LongTextsAreCutByCharacters) {
    std::string word, cut;
    for (int i = 0; i < 200; ++i) word += "ä";
    for (int i = 0; i < 159; ++i) cut += "ä";
    EXPECT_EQ(clean_preview_text(word, 160), cut + "…");
    EXPECT_EQ(clean_preview_text(word, 200), word);
}

struct LinkPreviewsTest : testing::Test, TestProgram {
    std::map<std::string, HttpAnswer> web;
    std::vector<HttpRequest> asked;

    LinkPreviewsTest() {
        program.http = [this](HttpRequest request) -> Task<HttpAnswer> {
            asked.push_back(request);
            auto page = web.find(request.url);
            if (page == web.end()) co_return fail("no such server");
            co_return page->second;
        };
        add_link_previews(program);
    }
    static HttpAnswer page(std::string html) {
        return {.status = 200, .headers = {{"content-type", "text/html"}}, .body = std::move(html)};
    }
    static HttpAnswer leads_to(std::string address) {
        return {.status = 302, .headers = {{"location", std::move(address)}}};
    }
    Result<Json> preview(std::string link) { return ask("chat:get-link-preview", {{"url", link}}); }
};

TEST_F(LinkPreviewsTest, FollowRedirectsOnTheInternetOnly) {
    web = {{"https://a.example/", leads_to("http://b.example/x")},
           {"http://b.example/x", leads_to("/y")},
           {"http://b.example/y", page("<title>There</title>")}};
    auto found = preview(" https://a.example/#part ");
    EXPECT_EQ(text_at(*found, "title"), "There");
    EXPECT_EQ(text_at(*found, "url"), "http://b.example/y");
    for (auto& request : asked) {
        // The program itself follows redirects, after it has checked each address. So the HTTP client must
        // not follow any.
        EXPECT_EQ(request.redirects, 0);
        for (auto near : {"127.0.0.1", "192.168.1.1", "::1", "fd12::1", "::ffff:10.0.0.1", "169.254.169.254"})
            EXPECT_FALSE(request.may_connect(near)) << near;
        EXPECT_TRUE(request.may_connect("93.184.216.34"));
    }
}

TEST_F(LinkPreviewsTest, AreNullForWhatIsNoPage) {
    web = {{"http://a.example/picture", {.status = 200, .headers = {{"content-type", "image/png"}}}},
           {"http://a.example/gone", {.status = 404, .headers = {{"content-type", "text/html"}}}},
           {"http://a.example/silent", page("<p>Nothing")},
           {"http://a.example/file", leads_to("file:///etc/passwd")},
           {"http://a.example/loop", leads_to("loop")}};
    for (auto& [link, answer] : web) EXPECT_EQ(preview(link), Json()) << link;
    EXPECT_EQ(std::ranges::count(asked, "http://a.example/loop", &HttpRequest::url), 5);
    EXPECT_EQ(preview("http://nobody.example/"), Json());
    web["http://a.example/untyped"] = {.status = 200, .headers = {}, .body = "<title>A page</title>"};
    EXPECT_EQ(text_at(*preview("http://a.example/untyped"), "title"), "A page");
    EXPECT_EQ(preview("no address"), fail("Ungültige URL"));
    EXPECT_EQ(preview("http://"), fail("Ungültige URL"));
    EXPECT_EQ(preview("ftp://a.example/"), fail("Nur http(s)-Links"));
}

TEST_F(LinkPreviewsTest, AreKeptForHalfAnHour) {
    web = {{"http://a.example/", page("<title>A</title>")}};
    preview("http://a.example/");
    preview("http://a.example/");
    EXPECT_EQ(asked.size(), 1u);
    runtime.run_for(minutes(30));
    preview("http://a.example/");
    EXPECT_EQ(asked.size(), 2u);
}

}  // namespace
}  // namespace kq
