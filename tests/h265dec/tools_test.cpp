// The coding tools that no sample stream has, judged by the stock decoder.
#include "h265dec/stream_writer.h"
#include "support/decoder_host.h"
#include "support/stock_decoder.h"

namespace orv::test {
namespace {

struct ToolCase {
    const char* name;
    H265Tools tools;
};

// Each case names just the fields it changes, so the pictures stay 80x64, or 5 by 4 CTBs. For
// "tiles", a first tile of 2 by 3 CTBs leaves 3 columns and 1 row for the second ones.
const ToolCase kCases[] = {
    {"long-term references", {.longTerm = true}},
    {"list modification", {.longTerm = true, .listModification = true}},
    {"8x8 smallest transform, inter NxN", {.log2MinCb = 4, .log2MinTb = 3}},
    {"unfiltered PCM", {.pcmUnfiltered = true}},
    {"merge regions", {.log2MergeLevel = 4}},
    {"tiles", {.firstTileWidth = 2, .firstTileHeight = 3}},
    {"tiles apart", {.firstTileWidth = 3, .firstTileHeight = 1, .filterAcrossTiles = false}},
    {"one tile column, apart", {.firstTileHeight = 2, .filterAcrossTiles = false}},
    {"dependent segments", {.segmentCtus = 3, .dependentSegments = true}},
    {"slices of all types", {.listModification = true, .segmentCtus = 6, .slicesDiffer = true}},
};

TEST(H265Tools, GiveThePicturesOfTheStockDecoder) {
    for (ToolCase test : kCases) {
        SCOPED_TRACE(test.name);
        test.tools.reorder = 1;
        H265StreamWriter writer(test.tools);
        std::vector<Bytes> units;
        Bytes stream;
        // The counts stand in coding order. At most one picture with a higher count goes before
        // another, as 2 does before 1 and 36 before 33, which is what a reorder of 1 allows. From
        // 32 on the coded bits wrap: 36 is written as 4.
        for (const s32 poc : {0, 2, 1, 5, 3, 6, 9, 8, 16, 27, 36, 33, 41, 42}) {  // past the 5 bits that are coded
            units.push_back(writer.Picture(poc));
            stream.insert(stream.end(), units.back().begin(), units.back().end());
        }
        const StockResult stock = StockDecode(stream, "-f hevc");
        ASSERT_EQ("", stock.complaints);
        for (const s32 workers : {0, 3}) {
            DecoderHost host(*FindFormat(".265"), test.tools.width, test.tools.height, workers);
            host.Decode(units);
            host.Flush();
            Bytes samples;
            for (const HostPicture& picture : host.pictures)
                samples.insert(samples.end(), picture.samples.begin(), picture.samples.end());
            EXPECT_EQ(std::vector<std::string>(), host.errors);
            // The comparison stops at the first difference or at the shorter end, so a failure
            // prints the offset of the first wrong or absent sample.
            EXPECT_EQ(std::ssize(stock.pictures), std::ranges::mismatch(samples, stock.pictures).in1 - samples.begin());
        }
    }
}

}  // namespace
}  // namespace orv::test
