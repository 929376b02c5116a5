#pragma once

#include <QTimer>
#include <QWebEngineProfile>
#include <cstdint>
#include <functional>
#include <vector>

namespace kq {

// Finds pages that store too much data in Blobs. Blobs are stored in the memory of this process, and on the
// disk when that is full. So the memory limit for page processes does not apply to them. Main thread.
class BlobWatch : public QObject {
  public:
    struct Program {
        std::function<std::vector<QWebEngineProfile*>()> profiles;  // the profiles to watch
        // called if all pages of a profile together store too much in Blobs
        std::function<void(QWebEngineProfile*)> keeps_too_much;
    };
    explicit BlobWatch(Program program);

    void begin();   // starts the watch, which ends by itself when no profile is left
    void let_go();  // closes the browser's lists of Blobs; call this before profiles are deleted

  private:
    void look();
    void count(QWebEngineProfile* profile);
    bool is_counting() const;

    Program program;
    QTimer timer, lists_end;
    std::int64_t seen = 0;  // this process's memory at the last count
};

}  // namespace kq
