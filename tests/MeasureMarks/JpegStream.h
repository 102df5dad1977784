// Writes JPEG streams from given coefficients, of any sampling, for tests of the decoder.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

// Coefficients row by row, as in a textbook.
using JpegBlock = std::array<int, 64>;

constexpr int jpegZigzag[64] = {0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,
                                12, 19, 26, 33, 40, 48, 41, 34, 27, 20, 13, 6,  7,  14, 21, 28,
                                35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51,
                                58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

struct JpegPlane {
    int h = 1, v = 1;                // sampling factors
    int rows = 0, columns = 0;       // blocks, of whole MCUs
    int ownRows = 0, ownColumns = 0; // blocks that the picture covers
    std::vector<JpegBlock> blocks;

    JpegBlock& at(int row, int column) { return blocks[size_t(row * columns + column)]; }
};

class JpegStream {
public:
    std::string bytes = std::string("\xFF\xD8\xFF\xE0\0\x10JFIF\0\1\1\0\0\1\0\1\0\0", 20);

    void segment(int marker, const std::string& content) {
        bytes += char(0xFF);
        bytes += char(marker);
        bytes += word(int(content.size()) + 2) + content;
    }
    static std::string word(int value) { return {char(value >> 8), char(value)}; }

    // One table for all components.
    void quantTable(const int (&values)[64], bool words = false) {
        std::string content(1, char(words << 4));
        for (int p : jpegZigzag) content += words ? word(values[p]) : std::string(1, char(values[p]));
        segment(0xDB, content);
    }
    // Codes of 8 bits for all symbols that a block can have, which are then their own codes but for FF.
    void huffmanTables() {
        for (int tableClass : {0x00, 0x10}) {
            std::string content(17, '\0');
            content[0] = char(tableClass);
            content[8] = char(255);
            for (int symbol = 0; symbol < 255; ++symbol) content += char(symbol);
            segment(0xC4, content);
        }
    }
    void frame(int width, int height, std::vector<JpegPlane>& planes, int marker = 0xC0) {
        std::string content = '\x08' + word(height) + word(width) + char(planes.size());
        int maxH = 1, maxV = 1;
        for (size_t i = 0; i < planes.size(); ++i) {
            content += std::string{char(10 + i), char(planes[i].h << 4 | planes[i].v), 0};
            maxH = std::max(maxH, planes[i].h);
            maxV = std::max(maxV, planes[i].v);
        }
        segment(marker, content);
        mcuRows_ = (height + 8 * maxV - 1) / (8 * maxV);
        mcuColumns_ = (width + 8 * maxH - 1) / (8 * maxH);
        for (JpegPlane& plane : planes) {
            plane.rows = mcuRows_ * plane.v;
            plane.columns = mcuColumns_ * plane.h;
            plane.ownRows = (height * plane.v + 8 * maxV - 1) / (8 * maxV);
            plane.ownColumns = (width * plane.h + 8 * maxH - 1) / (8 * maxH);
            plane.blocks.resize(size_t(plane.rows * plane.columns));
        }
    }
    void restartInterval(int units) { segment(0xDD, word(restart_ = units)); }

    // A baseline scan of the given planes.
    void scan(std::vector<JpegPlane>& planes, const std::vector<int>& indexes) {
        std::string content(1, char(indexes.size()));
        for (int i : indexes) content += std::string{char(10 + i), 0};
        segment(0xDA, content + std::string("\0\x3F\0", 3));
        std::vector<int> predictors(planes.size());
        int unit = 0;
        const auto begin = [&] {
            if (restart_ && unit && unit % restart_ == 0) {
                flush();
                bytes += {char(0xFF), char(0xD0 + (unit / restart_ - 1) % 8)};
                predictors.assign(planes.size(), 0);
            }
            ++unit;
        };
        if (indexes.size() == 1) {
            JpegPlane& plane = planes[size_t(indexes[0])];
            for (int row = 0; row < plane.ownRows; ++row)
                for (int column = 0; column < plane.ownColumns; ++column) {
                    begin();
                    block(plane.at(row, column), predictors[size_t(indexes[0])]);
                }
        } else
            for (int row = 0; row < mcuRows_; ++row)
                for (int column = 0; column < mcuColumns_; ++column) {
                    begin();
                    for (int i : indexes) {
                        JpegPlane& plane = planes[size_t(i)];
                        for (int v = 0; v < plane.v; ++v)
                            for (int h = 0; h < plane.h; ++h)
                                block(plane.at(row * plane.v + v, column * plane.h + h),
                                      predictors[size_t(i)]);
                    }
                }
        flush();
    }
    void end() { bytes += "\xFF\xD9"; }

    void bits(int value, int count) {
        while (count-- > 0) {
            pending_ = pending_ << 1 | (value >> count & 1);
            if (++pendingCount_ < 8) continue;
            bytes += char(pending_);
            if ((pending_ & 0xFF) == 0xFF) bytes += '\0';
            pendingCount_ = 0;
        }
    }
    void flush() {
        while (pendingCount_) bits(1, 1);
    }

private:
    void value(int run, int value) {
        int size = 0;
        while (std::abs(value) >> size) ++size;
        bits(run << 4 | size, 8);
        bits(value < 0 ? value + (1 << size) - 1 : value, size);
    }
    void block(const JpegBlock& block, int& predictor) {
        value(0, block[0] - predictor);
        predictor = block[0];
        int run = 0;
        for (int p = 1; p < 64; ++p) {
            const int coefficient = block[size_t(jpegZigzag[p])];
            if (!coefficient) {
                ++run;
                continue;
            }
            for (; run > 15; run -= 16) bits(0xF0, 8);
            value(run, coefficient);
            run = 0;
        }
        if (run) bits(0, 8);
    }

    int mcuRows_ = 0, mcuColumns_ = 0, restart_ = 0;
    int pending_ = 0, pendingCount_ = 0;
};
