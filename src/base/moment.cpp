#include "base/moment.h"

#include <QUuid>
#include <algorithm>
#include <chrono>

namespace kq {

std::int64_t unix_milliseconds() {
    using namespace std::chrono;
    auto now = duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
    return std::max<std::int64_t>(now, 0);
}

std::string random_uuid() {
    return QUuid::createUuid().toString(QUuid::WithoutBraces).toStdString();
}

}  // namespace kq
