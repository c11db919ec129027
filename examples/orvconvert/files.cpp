#include "files.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <stdexcept>

void Fail(const std::string& text) {
    throw std::runtime_error(text);
}

std::string Ending(const std::string& path) {
    const size_t dot = path.find_last_of("./");
    std::string ending = dot == std::string::npos || path[dot] == '/' ? "" : path.substr(dot);
    std::transform(ending.begin(), ending.end(), ending.begin(), [](unsigned char c) { return std::tolower(c); });
    return ending == ".jpeg" ? ".jpg" : ending;
}

File OpenFile(const std::string& path, const char* mode) {
    File file(std::fopen(path.c_str(), mode));
    if (!file) Fail(path + ": " + std::strerror(errno));
    return file;
}

OutputFile::OutputFile(const std::string& path) : path_(path), unfinished_(path) {
    std::error_code none;
    const bool exists = std::filesystem::exists(path, none);
    if (!exists || std::filesystem::is_regular_file(path, none)) {
        if (exists) path_ = std::filesystem::canonical(path).string();  // keeps links
        unfinished_ = path_ + ".part";
    }
    file_ = OpenFile(unfinished_, "wb");
}

OutputFile::~OutputFile() {
    if (file_ && unfinished_ != path_) std::remove(unfinished_.c_str());
}

void OutputFile::Write(const void* data, size_t bytes) {
    if (std::fwrite(data, 1, bytes, file_.get()) != bytes) Fail(path_ + ": " + std::strerror(errno));
}

void OutputFile::Finish() {
    if (std::fflush(file_.get()) != 0) Fail(path_ + ": " + std::strerror(errno));
    if (unfinished_ != path_ && std::rename(unfinished_.c_str(), path_.c_str()) != 0)
        Fail(path_ + ": " + std::strerror(errno));
    file_.reset();
}

MappedFile::MappedFile(const std::string& path) {
    const int file = open(path.c_str(), O_RDONLY);
    struct stat status;
    if (file < 0 || fstat(file, &status) != 0) Fail(path + ": " + std::strerror(errno));
    if (!S_ISREG(status.st_mode)) Fail(path + ": only raw pictures can come from a pipe; save the stream in a file");
    bytes_ = static_cast<size_t>(status.st_size);
    void* data = bytes_ ? mmap(nullptr, bytes_, PROT_READ, MAP_PRIVATE, file, 0) : nullptr;
    close(file);
    if (!data) Fail(path + " is empty");
    if (data == MAP_FAILED) Fail(path + ": " + std::strerror(errno));
    data_ = static_cast<const uint8_t*>(data);
}

MappedFile::~MappedFile() {
    munmap(const_cast<uint8_t*>(data_), bytes_);
}
