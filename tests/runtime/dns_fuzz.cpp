#include "runtime/dns.h"

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
    static const std::string question = kq::srv_question(0x1234, "_fnm._udp.example.org");
    // The parser refuses answers to other questions. So this inserts the correct question into the message.
    // Otherwise the parser would refuse most inputs at once.
    std::string message(data, size);
    if (message.size() > 12) message.insert(12, question.substr(12));
    if (message.size() > 6) message.replace(0, 2, question.substr(0, 2)).replace(4, 2, question.substr(4, 2));
    if (auto answer = kq::read_srv_answer(message, question))
        for (auto& record : answer->records)
            if (record.host.empty() || record.host.size() > 255 || record.port == 0) __builtin_trap();
    return 0;
}
