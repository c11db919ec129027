#include "read_ahead.h"

#include <condition_variable>
#include <exception>
#include <mutex>
#include <thread>

namespace {

class ReaderThread : public PictureSource {
 public:
    explicit ReaderThread(std::unique_ptr<PictureSource> source)
        : source_(std::move(source)), thread_(&ReaderThread::Read, this) {}

    ~ReaderThread() override {
        HandOver(std::unique_lock(mutex_), Turn::kNobody);
        thread_.join();
    }

    std::optional<Picture> Next() override {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [&] { return turn_ == Turn::kCaller; });
        if (failure_) std::rethrow_exception(failure_);
        const std::optional<Picture> picture = next_;
        if (picture) HandOver(std::move(lock), Turn::kReader);
        return picture;
    }

    double Rate() const override { return source_->Rate(); }

 private:
    enum class Turn { kReader, kCaller, kNobody };

    void HandOver(std::unique_lock<std::mutex> lock, Turn turn) {
        turn_ = turn;
        lock.unlock();
        changed_.notify_one();
    }

    void Read() {
        for (;;) {
            std::unique_lock lock(mutex_);
            changed_.wait(lock, [&] { return turn_ != Turn::kCaller; });
            if (turn_ == Turn::kNobody) return;
            try {
                next_ = source_->Next();
            } catch (...) {
                failure_ = std::current_exception();
            }
            HandOver(std::move(lock), Turn::kCaller);
        }
    }

    std::unique_ptr<PictureSource> source_;
    std::mutex mutex_;  // guards the three below it
    Turn turn_ = Turn::kReader;
    std::optional<Picture> next_;
    std::exception_ptr failure_;
    std::condition_variable changed_;
    std::thread thread_;
};

}  // namespace

std::unique_ptr<PictureSource> ReadAhead(std::unique_ptr<PictureSource> source) {
    return std::make_unique<ReaderThread>(std::move(source));
}
