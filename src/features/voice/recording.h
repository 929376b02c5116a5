#pragma once

#include "base/files.h"
#include "ipc/router.h"
#include "runtime/shared_answers.h"
#include "voice/recorder.h"

namespace kq {

// A take of the conversation. Once it has ended it waits, over an end of the program too, until it is stored
// where the user wants it or he discards it. Of one that the program did not live to end, all but the last
// seconds wait.
class Recording {
  public:
    Recording(Runtime& runtime, Events& events, Recorder& recorder, const fs::path& data_dir);

    Task<> start();
    Task<> finish();                 // ends the take, if there is one, and keeps it
    Task<> store(std::string path);  // where the user wants it
    Task<> discard();
    Task<Json> take_out();  // ends it and gives it away, as the pages get it

    bool is_running() const { return recorder.is_running(); }
    bool is_waiting() const { return waits; }
    Json state() const;  // as the pages get it

  private:
    using Take = std::shared_ptr<const std::vector<std::uint8_t>>;

    Task<> keep();
    Task<> write_take();
    Task<> keep_later(Take own);
    Task<> write_along();  // for the case that the program does not live to end it
    void tell_kept(const Result<>& kept);
    double seconds() const;  // since it has begun

    Runtime& runtime;
    Events& events;
    Recorder& recorder;
    const fs::path kept_file;
    Take take;  // none = it lies in the file
    bool waits;
    // The disk takes none or not all of it, so the program's end would lose it.
    bool is_in_memory_only = false;
    Words why_in_memory;
    Turns writing{1};         // of the file with the whole take
    SharedAnswers<> endings;  // the page may ask just as the program ends
    Time started;
};

void add_recording_requests(Router& router, Recording& recording);

}  // namespace kq
