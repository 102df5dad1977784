// Builds TIFF headers with directories of tags, in either order of bytes.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

class TiffData {
public:
    explicit TiffData(bool intel) : intel_(intel) {}

    std::string number(uint64_t value, int size) const {
        std::string bytes;
        for (int i = 0; i < size; ++i) bytes += char(value >> 8 * (intel_ ? i : size - 1 - i));
        return bytes;
    }
    static int sizeOf(int type) { return type == 3 ? 2 : type == 4 ? 4 : type == 5 || type == 10 ? 8 : 1; }

    // A tag of the directory that is being made. Rationals are given as numerator << 32 | denominator.
    void add(int tag, int type, const std::vector<uint64_t>& values) {
        std::string bytes;
        for (const uint64_t value : values)
            bytes +=
                sizeOf(type) < 8 ? number(value, sizeOf(type)) : number(value >> 32, 4) + number(value, 4);
        entries_.push_back({number(tag, 2) + number(type, 2) + number(values.size(), 4), bytes});
    }
    void add(int tag, const std::string& text) {
        entries_.push_back({number(tag, 2) + number(2, 2) + number(text.size() + 1, 4), text + '\0'});
    }
    static uint64_t ratio(int64_t numerator, int64_t denominator) {
        return uint64_t(numerator) << 32 | uint32_t(denominator);
    }

    // Ends the directory and gives its offset.
    size_t endDirectory() {
        const size_t start = content_.size() + headerSize;
        size_t outside = start + 2 + 12 * entries_.size() + 4;
        std::string values, directory = number(entries_.size(), 2);
        for (const auto& [head, bytes] : entries_) {
            directory += head;
            if (bytes.size() <= 4)
                directory += bytes + std::string(4 - bytes.size(), '\0');
            else {
                directory += number(outside + values.size(), 4);
                values += bytes;
            }
        }
        content_ += directory + number(0, 4) + values;
        entries_.clear();
        return start;
    }
    size_t addBytes(const std::string& bytes) {
        content_ += bytes;
        return content_.size() + headerSize - bytes.size();
    }

    std::string file(size_t firstDirectory) const {
        return (intel_ ? "II" : "MM") + number(42, 2) + number(firstDirectory, 4) + content_;
    }
    // With the length and the name that an Exif segment begins with.
    std::string segment(size_t firstDirectory) const {
        const std::string content = std::string("Exif\0\0", 6) + file(firstDirectory);
        return std::string{char((content.size() + 2) >> 8), char(content.size() + 2)} + content;
    }

private:
    static constexpr size_t headerSize = 8;
    bool intel_;
    std::string content_;
    std::vector<std::pair<std::string, std::string>> entries_;
};
