// Compares the forms of a pixel kernel: every faster form must give what the portable one gives.
//
//     CompareKernels("average 16 wide", Average_c, Average_sse2, VID_CPU_SSE2, [](auto kernel, KernelRun& run) {
//         const s32 stride = run.Pick({16, 24, 64});
//         const u8* a = run.Input<u8>(16 * stride);           // the same random or extreme bytes for both forms
//         u8* dst = run.Output<u8>(16 * stride);              // compared afterwards, with guard zones around it
//         kernel(dst, stride, a, stride, 16);
//     });
//
// The body runs many times, with noise, flat, extreme and patterned input; buffers start at odd addresses unless
// aligned. Set ORV_KERNEL_TIMES=1 to see what a call of each form takes.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "common/base/types.h"
#include "runtime/include/cpu_features.h"

namespace orv::test {

class KernelRun {
 public:
    explicit KernelRun(u32 seed) : random_(seed), pattern_(seed % 6) {}

    // A number from low to high, equal for all forms.
    s32 Number(s32 low, s32 high) { return std::uniform_int_distribution<s32>(low, high)(random_); }
    s32 Pick(std::initializer_list<s32> values) {
        return values.begin()[Number(0, static_cast<s32>(values.size()) - 1)];
    }

    // Values from low to high; whole range of the type when both are 0.
    template <class T>
    T* Input(size_t count, s64 low = 0, s64 high = 0, u32 alignment = 1) {
        return Make<T>(count, low, high, alignment, false);
    }
    template <class T>
    T* Output(size_t count, s64 low = 0, s64 high = 0, u32 alignment = 1) {
        return Make<T>(count, low, high, alignment, true);
    }

    // The bytes of all outputs with their guard zones, in the order they were made.
    std::vector<u8> Results() const {
        std::vector<u8> all;
        for (const Buffer& buffer : buffers_)
            if (buffer.output) all.insert(all.end(), buffer.data - kGuard, buffer.data + buffer.bytes + kGuard);
        return all;
    }

 private:
    static constexpr size_t kGuard = 64;

    struct Buffer {
        std::unique_ptr<u8[]> memory;
        u8* data;
        size_t bytes;
        bool output;
    };

    template <class T>
    T* Make(size_t count, s64 low, s64 high, u32 alignment, bool output) {
        if (low == 0 && high == 0) {
            low = std::is_signed_v<T> ? -(s64{1} << (8 * sizeof(T) - 1)) : 0;
            high = low + static_cast<s64>((u64{1} << (8 * sizeof(T))) - 1);
        }
        const size_t bytes = count * sizeof(T);
        std::unique_ptr<u8[]> memory(new u8[bytes + 2 * kGuard + 256]);
        uintptr_t address = AlignUp<uintptr_t>(reinterpret_cast<uintptr_t>(memory.get()) + kGuard, 128);
        if (alignment < 16) address += sizeof(T) * static_cast<size_t>(Number(0, 15)) % 64 / alignment * alignment;
        u8* data = reinterpret_cast<u8*>(address);
        std::memset(data - kGuard, 0xA5, bytes + 2 * kGuard);
        for (size_t i = 0; i < count; ++i) {
            const T value = static_cast<T>(Value(i, low, high));
            std::memcpy(data + i * sizeof(T), &value, sizeof(T));
        }
        buffers_.push_back({std::move(memory), data, bytes, output});
        return reinterpret_cast<T*>(data);
    }

    s64 Value(size_t i, s64 low, s64 high) {
        const s64 noise = std::uniform_int_distribution<s64>(low, high)(random_);
        switch (pattern_) {
            case 1:
                return noise % 2 ? high : low;  // extremes only
            case 2:
                return high;  // flat
            case 3:
                return i % 2 ? high : low;  // stripes
            case 4:
                return Clip3(low, high, (low + high) / 2 + noise % 5);  // nearly flat
            default:
                return noise;
        }
    }

    std::mt19937 random_;
    u32 pattern_;
    std::vector<Buffer> buffers_;
};

// Stands in for a kernel in a body: calls it many times and adds up what a call took.
template <class Kernel>
struct TimedKernel {
    Kernel kernel;
    double* nanoseconds;

    template <class... Arguments>
    auto operator()(Arguments... arguments) const {
        constexpr s32 kCalls = 200;
        const auto start = std::chrono::steady_clock::now();
        for (s32 i = 0; i < kCalls; ++i)
            kernel(arguments...);
        const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
        *nanoseconds += time.count() / kCalls;
        return kernel(arguments...);
    }
};

template <class Kernel, class Body>
double MeasureKernel(Kernel kernel, Body& body) {
    constexpr u32 kRuns = 20;
    double nanoseconds = 0;
    for (u32 i = 0; i < kRuns; ++i) {
        KernelRun run(i * 6);  // noise
        body(TimedKernel<Kernel>{kernel, &nanoseconds}, run);
    }
    return nanoseconds / kRuns;
}

// Runs the body with both forms and expects equal outputs; passes over forms that this processor cannot run.
template <class Kernel, class Body>
void CompareKernels(const std::string& name, Kernel portable, Kernel faster, u32 cpuFlag, Body body, u32 runs = 300) {
    if (!(VidCpuDetect() & cpuFlag)) return;
    for (u32 seed = 0; seed < runs; ++seed) {
        KernelRun expected(seed), actual(seed);
        body(portable, expected);
        body(faster, actual);
        const std::vector<u8> want = expected.Results(), got = actual.Results();
        ASSERT_EQ(want.size(), got.size()) << name;
        for (size_t i = 0; i < want.size(); ++i)
            ASSERT_EQ(want[i], got[i]) << name << ", seed " << seed << ", output byte " << i
                                       << " with guard zones of 64";
    }
    if (const char* times = std::getenv("ORV_KERNEL_TIMES"); times && *times == '1') {
        const double slow = MeasureKernel(portable, body), fast = MeasureKernel(faster, body);
        std::printf("%-40s portable %8.1f ns, faster %8.1f ns, ratio %.1f\n", name.c_str(), slow, fast, slow / fast);
    }
}

}  // namespace orv::test
