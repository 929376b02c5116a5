#pragma once

#include <map>

#include "runtime/http.h"

namespace kq {

// A fake of the web: answers HTTP requests by their address.
struct FakeWeb {
    std::map<std::string, HttpAnswer> pages;
    std::vector<HttpRequest> asked;

    Http client() {
        return [this](HttpRequest request) -> Task<HttpAnswer> {
            asked.push_back(request);
            auto page = pages.find(request.url);
            if (page == pages.end()) co_return fail("no such server");
            HttpAnswer answer = page->second;
            if (request.receive && answer.status == 200) {
                auto half = answer.body.size() / 2;
                for (auto piece : {answer.body.substr(0, half), answer.body.substr(half)})
                    if (!request.receive(piece, answer.body.size())) co_return fail("stopped");
                answer.body.clear();
            }
            co_return answer;
        };
    }
};

}  // namespace kq
