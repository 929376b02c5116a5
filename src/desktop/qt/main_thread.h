#pragma once

#include <QCoreApplication>
#include <QMetaObject>

namespace kq {

// Runs on the thread of the window loop: soon, and in order.
template <class Function>
void on_main_thread(Function function) {
    QMetaObject::invokeMethod(qApp, std::move(function), Qt::QueuedConnection);
}

}  // namespace kq
