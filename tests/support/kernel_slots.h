// Compares what a module's kernel table holds: every form that a processor level puts into a slot must give what the
// portable one gives.
//
//     using H264DecKernels = test::KernelSlots<H264DecKernelsFor>;
//
//     TEST_F(H264DecKernels, Averages) {
//         Compare<&Table::H264DecPixAvg4x4, &Table::H264DecPixAvg8x8>([](auto kernel, KernelRun& run) { ... });
//     }
//
// A wrong form is reported with its slot, its level and the first wrong byte. A fast form that no test of the suite
// compares fails it too.
#pragma once

#include <array>
#include <bit>
#include <functional>
#include <set>
#include <string>
#include <string_view>

#include "support/kernel_harness.h"

namespace orv::test {

// The name of a table's member, as compilers write it into the name of this function.
template <auto kSlot>
std::string SlotName() {
    std::string_view name = __PRETTY_FUNCTION__;
    name = name.substr(name.find("kSlot = "));
    name = name.substr(0, name.find_first_of(";]"));
    return std::string(name.substr(name.rfind("::") + 2));
}

template <auto kKernelsFor, u32 kRuns = 300>  // the module's function from VidCpuFlags to a table
class KernelSlots : public testing::Test {
 protected:
    using Table = decltype(kKernelsFor(0));

    template <auto... kSlots, class Body>
    static void Compare(Body body, u32 runs = kRuns) {
        (Compare(SlotName<kSlots>(), kSlots, body, runs), ...);
    }

    // For arrays in the table.
    template <auto kSlots, class Body>
    static void CompareEntry(s32 index, Body body, u32 runs = kRuns) {
        const auto entry = [=](const Table& table) -> auto& {
            return (table.*kSlots)[index];
        };
        Compare(SlotName<kSlots>() + "[" + std::to_string(index) + "]", entry, body, runs);
    }

    // `slot` is a member of the table, or a function from the table to an entry deeper in it.
    template <class Slot, class Body>
    static void Compare(const std::string& name, Slot slot, Body body, u32 runs = kRuns) {
        const Table portable = kKernelsFor(0);
        CompareTo(std::invoke(slot, portable), name, slot, body, runs);
    }

    // For slots whose portable kernel computes something else: `plain` stands in for it.
    template <class Kernel, class Slot, class Body>
    static void CompareTo(Kernel plain, const std::string& name, Slot slot, Body body, u32 runs = kRuns) {
        static constexpr std::pair<u32, const char*> kLevels[] = {
            {VID_CPU_SSE, "SSE"}, {VID_CPU_SSE2, "SSE2"}, {VID_CPU_SSSE3, "SSSE3"}, {VID_CPU_SSE41, "SSE4.1"}};
        Table table = kKernelsFor(0);
        const auto& entry = std::invoke(slot, table);
        compared_.insert(static_cast<size_t>(reinterpret_cast<const u8*>(&entry) - reinterpret_cast<u8*>(&table)));
        const auto portable = entry;
        u32 features = 0;
        for (const auto& [level, levelName] : kLevels) {
            const auto before = entry;
            table = kKernelsFor(features |= level);
            if (entry != before) CompareKernels(name + ", " + levelName, plain, Kernel{entry}, level, body, runs);
        }
        EXPECT_TRUE(entry != portable) << name << " has no fast form";
    }

    static void TearDownTestSuite() {
        const testing::TestSuite& suite = *testing::UnitTest::GetInstance()->current_test_suite();
        if (suite.test_to_run_count() < suite.total_test_count()) return;
        using Kernels = std::array<void (*)(), sizeof(Table) / sizeof(void (*)())>;
        const auto portable = std::bit_cast<Kernels>(kKernelsFor(0)),
                   fastest = std::bit_cast<Kernels>(kKernelsFor(~0u));
        for (size_t i = 0; i < portable.size(); ++i)
            EXPECT_TRUE(portable[i] == fastest[i] || compared_.contains(i * sizeof(portable[0])))
                << "no test compares the fast forms of kernel " << i << " of the table, counted from 0";
    }

 private:
    static inline std::set<size_t> compared_;  // offsets in the table
};

}  // namespace orv::test
