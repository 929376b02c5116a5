#pragma once

#include <QCoreApplication>
#include <QMetaObject>

namespace kq {

// Runs a function on the main thread, which has the window loop. This returns at once. Functions run in the
// order of these calls.
template <class Function>
void on_main_thread(Function function) {
    QMetaObject::invokeMethod(qApp, std::move(function), Qt::QueuedConnection);
}

}  // namespace kq
