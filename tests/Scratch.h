// For tests that write files.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>
#include <string>

#if defined(__linux__)
#include <csignal>
#include <sys/resource.h>
#endif

// Changes a few bytes of a file.
template <class T> void setValue(std::string& bytes, size_t at, T value) {
    std::memcpy(&bytes[at], &value, sizeof value);
}

// A folder of its own for the files of a test. It goes with the object.
class Scratch {
public:
    Scratch()
        : folder_(std::filesystem::temp_directory_path() / ("sxl" + std::to_string(std::random_device()()))) {
        std::filesystem::create_directory(folder_);
    }
    ~Scratch() {
        std::error_code ignored;
        std::filesystem::remove_all(folder_, ignored);
    }
    Scratch(const Scratch&) = delete;

    std::string path(const std::string& name = "") const { return (folder_ / name).generic_string(); }

    // A new file each time: some file systems write one that is overwritten to the disk at once.
    void write(const std::string& name, const std::string& bytes) const {
        std::error_code ignored;
        std::filesystem::remove(path(name), ignored);
        std::ofstream(path(name), std::ios::binary) << bytes;
    }
    std::string read(const std::string& name) const {
        std::ifstream file(path(name), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    // Whether a file that was to take another one's place is left.
    bool hasUnfinished() const {
        for (const auto& entry : std::filesystem::directory_iterator(folder_))
            if (entry.path().extension() == ".new") return true;
        return false;
    }

private:
    std::filesystem::path folder_;
};

// As long as it lives, the disk is full: files can't grow beyond a few bytes. Only Linux can pretend so.
class FullDisk {
public:
#if defined(__linux__)
    static constexpr bool isPossible = true;

    FullDisk() {
        std::signal(SIGXFSZ, SIG_IGN);
        getrlimit(RLIMIT_FSIZE, &before_);
        const rlimit few = {16, before_.rlim_max};
        setrlimit(RLIMIT_FSIZE, &few);
    }
    ~FullDisk() { setrlimit(RLIMIT_FSIZE, &before_); }

private:
    rlimit before_;
#else
    static constexpr bool isPossible = false;

    FullDisk() {} // so that nobody calls it unused
#endif
};
