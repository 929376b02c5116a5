/*
 * Checks which SVG drawings count as plain. Each case is a piece of content with the expected
 * answer, and one loop wraps it into a complete drawing and asks `is_plain_drawing`. Shapes, links
 * and references to gradients pass; other references, filters, dashes and great amounts of content
 * do not.
 */
#include "features/pictures/drawings.h"

#include <gtest/gtest.h>

namespace kq {
namespace {

std::string repeated(std::string_view text, int times) {
    std::string all;
    while (times-- > 0) all += text;
    return all;
}

TEST(Drawings, ReferToNothingOfTheirOwnButColourGradients) {
    const std::string shine = "<linearGradient id='shine'/>", group = "<g id='g'><path d='M0 0h9'/></g>";
    // References must be found in attributes, style sheets and animations, and in disguise: `\72`
    // is a CSS escape for "r", so `u\72l` means `url`. One name shared by a mask and a gradient is
    // refused, because the reference could mean either. Limits have cases on both sides: 90 nested
    // groups pass and 200 do not.
    const struct {
        const char* what;
        std::string content;
        bool is_plain;
    } cases[] = {
        {"shapes",
         R"(<title>C:\a #1</title><path d="M0 0h9" style="fill:#fff"/><a href="https://a.example"/>)", true},
        {"gradients", shine + "<g fill='url(#shine)'/><radialGradient id='b' xlink:href='#shine'/>", true},
        {"a gradient in a style", shine + "<style>g{fill:url(&quot;#shine&quot;)}</style>", true},
        {"repeated parts", group + "<use xlink:href='#g'/>", false},
        {"a mask", "<mask id='m'/><g mask='url( \"#m\" )'/>", false},
        {"a filter in a style", "<filter id='f'/><style>g{filter:URL(#f)}</style>", false},
        {"hidden by letters in numbers", "<filter id='f'/><g style='filter:u\\72l(#f)'/>", false},
        {"by its own address", "<mask id='m'/><g mask='url(http://fnm-catalog-img.localhost/cache/1#m)'/>",
         false},
        {"two of one name", "<mask id='shine'/>" + shine + "<g mask='url(#shine)'/>", false},
        {"later", shine + "<image><set attributeName='xlink:href' to='#g'/></image>", false},
        {"a drawing in it", "<image href='data:image/svg+xml;base64,PHN2Zy8+'/>", false},
        {"cut off", "<g>", false},
        {"a filter that needs no address", "<style>text{filter:blur(9px)}</style>", false},
        {"such a filter at its shape", "<g filter='drop-shadow(1px 1px 9px red)'/>", false},
        {"dashes", "<path d='M0 0h9' stroke-dasharray='1'/>", false},
        {"dashes in a style", "<g style='stroke-dasharray/**/: .1'/>", false},
        {"dashes that come later", "<g><animate attributeName='stroke-dasharray' to='1'/></g>", false},
        {"no dashes, as some programs write it",
         "<g style='stroke:red;stroke-dasharray: none;fill:red' stroke-dasharray='none'/>", true},
        {"style sheets and layers",
         repeated("<g>", 90) + repeated("<style>g{}</style>", 90) + repeated("</g>", 90), true},
        {"many layers", repeated("<g>", 200) + repeated("</g>", 200), false},
        {"many shapes", repeated("<path d='M0 0h9'/>", 3000), false},
        {"a book", "<text>" + repeated("Word ", 2000) + "</text>", false},
    };
    // The wrapper declares both namespaces, so that `xlink:href` is valid XML. The case "cut off"
    // is invalid because its group is still open when the wrapper ends.
    for (const auto& [what, content, is_plain] : cases)
        EXPECT_EQ(is_plain_drawing("<svg xmlns='http://www.w3.org/2000/svg' "
                                   "xmlns:xlink='http://www.w3.org/1999/xlink'>" +
                                   content + "</svg>"),
                  is_plain)
            << what;
}

}  // namespace
}  // namespace kq
