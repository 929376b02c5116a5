#pragma once

#include <QTimer>
#include <QWebEngineProfile>
#include <cstdint>
#include <functional>
#include <vector>

namespace kq {

// What pages keep in Blobs lies in the memory of this process, and on the disk once that is full: the limit
// for the processes of pages does not count it. So whoever keeps too much is found here. Main thread.
class BlobWatch : public QObject {
  public:
    struct Program {
        std::function<std::vector<QWebEngineProfile*>()> profiles;  // those to watch
        std::function<void(QWebEngineProfile*)> keeps_too_much;     // its pages together
    };
    explicit BlobWatch(Program program);

    void begin();   // there is something to watch; it ends by itself
    void let_go();  // of all profiles, since some are about to end

  private:
    void look();
    void count(QWebEngineProfile* profile);
    bool is_counting() const;

    Program program;
    QTimer timer, lists_end;
    std::int64_t seen = 0;  // of our memory, when the browser was asked last
};

}  // namespace kq
