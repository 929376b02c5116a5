#pragma once

#include "base/files.h"
#include "ipc/router.h"
#include "runtime/single_flight.h"
#include "voice/recorder.h"

namespace kq {

// Records the conversation. A finished recording is kept, even if the program ends, until the user stores it
// somewhere or discards it. If the program crashes while it records, only the last seconds are lost.
class Recording {
  public:
    Recording(Runtime& runtime, Events& events, Recorder& recorder, const fs::path& data_dir);

    Task<> start();
    Task<> finish();                 // ends a running recording and keeps it
    Task<> store(std::string path);  // moves the kept recording to where the user wants it
    Task<> discard();
    Task<Json> take_out();  // ends the recording and returns it to the page

    bool is_running() const { return recorder.is_running(); }
    bool is_waiting() const { return waits; }
    Json state() const;  // for the pages

  private:
    using Take = std::shared_ptr<const std::vector<std::uint8_t>>;

    Task<> keep();
    Task<> write_take();
    Task<> retry_write_take(Take own);
    Task<> save_while_recording();  // writes to the disk while recording, in case of a crash
    void set_write_result(const Result<>& kept);
    double seconds() const;  // since the recording started

    Runtime& runtime;
    Events& events;
    Recorder& recorder;
    const fs::path kept_file;
    Take take;  // the finished recording; null = it is in `kept_file`
    bool waits;
    // True if the recording could not be written to the disk. Then the recording, or its last part, is only
    // in memory, and would be lost if the program ended.
    bool is_in_memory_only = false;
    Words why_in_memory;
    Semaphore writing{1};    // only one task at a time writes or deletes the finished recording
    SingleFlight<> endings;  // a page and the program's end may both call `finish`
    Time started;
};

void add_recording_requests(Router& router, Recording& recording);

}  // namespace kq
