// What the encoder writes must decode to what it reconstructed, whatever happens on the way.
#include <algorithm>
#include <set>

#include "common/md5/md5.h"
#include "h264enc/include/errors.h"
#include "h264enc/recorder.h"

namespace orv::h264enc {
namespace {

constexpr u32 kAllFlags[] = {0, 0x100, 0x200, 0x8000, 0x10000, 0x20000, 0x40000, 0x18, 0x48, 0x50, 0x80};

std::vector<s32> UnitTypes(const Bytes& picture, bool packets = false) {
    std::vector<s32> types;
    for (const Bytes& unit : UnitsOf(picture, packets))
        types.push_back(unit[0] & 31);
    return types;
}

void EncodeEveryScene(Recorder& recorder) {
    for (const Scene scene : test::kScenes)
        recorder.EncodeMany(scene, 3);
}

TEST(H264EncStreams, EveryToolInFramesAndFieldsAtTheEndsOfTheQpRange) {
    for (const u32 flags : kAllFlags) {
        for (const s32 qp : {0, 27, 51}) {
            for (const VidEncParam& record : {Record(70, 50, flags), WithFields(Record(50, 64, flags))}) {
                SCOPED_TRACE(testing::Message()
                             << "flags " << flags << ", QP " << qp << ", fields " << record.tCodec.l32Interlaced);
                Recorder recorder(WithQp(record, qp));
                EncodeEveryScene(recorder);
                recorder.ExpectDecodes();
            }
        }
    }
}

TEST(H264EncStreams, ToolsThatNoFlagCombines) {
    constexpr u32 kCommon = kToolDeblocking | kToolTransform8x8;
    for (const u32 mask : {kCommon | kToolFullSearch, kCommon | kToolPartitions | kToolCabac}) {
        Recorder recorder(Record(96, 80, 0x10000));
        recorder.Handle().wantedTools.mask = mask;
        EncodeEveryScene(recorder);
        recorder.ExpectDecodes();
    }
}

TEST(H264EncStreams, BandsWithTheirItems) {
    for (s32 bands = 1; bands <= 8; ++bands) {
        SCOPED_TRACE(bands);
        const Items items(
            {{VID_ITEM_ENC_MD5_SEI, 1}, {VID_ITEM_ENC_NAL_PAD4, bands % 3 == 0}, {VID_ITEM_ENC_BS_SIZE, 0}}, bands);
        VidEncParam record = Record(64, 128, kAllFlags[bands - 1], items.List());
        record.tCodec.l32PacketMode = bands % 2;
        record.tCodec.l32BitRateMin -= bands % 3;
        for (const VidEncParam& structure : {record, WithFields(record)}) {
            Recorder recorder(structure);
            EncodeEveryScene(recorder);
            recorder.ExpectDecodes();
            for (const Bytes& unit : UnitsOf(recorder.pictures[0], bands % 2))
                EXPECT_TRUE(bands % 3 || unit.size() % 4 == 0);
        }
    }
}

// Bands of one row, or with a small work buffer, are filtered when all have ended; the others filter themselves.
TEST(H264EncStreams, DeblockingAcrossBands) {
    for (const auto& [bands, workBytes] : {std::pair{2, 100000}, {4, 100000}, {6, 100000}, {3, 4096}}) {
        const Items items({{VID_ITEM_ENC_BS_SIZE, workBytes}}, bands);
        for (const u32 flags : {0x800u, 0x10000u}) {
            const VidEncParam record = WithQp(Record(workBytes == 4096 ? 176 : 96, 192, flags, items.List()), 38);
            for (const VidEncParam& structure : {record, WithFields(record)}) {
                Recorder recorder(structure);
                for (const Scene scene : test::kScenes)
                    recorder.Encode(scene);
                recorder.ExpectDecodes();
            }
        }
    }
}

TEST(H264EncStreams, PicturesCloseToTheirSourceAlsoInFields) {
    for (const u32 flags : kAllFlags) {
        Recorder recorder(WithQp(WithFields(Record(64, 64, flags)), 10));
        recorder.EncodeMany(Scene::kMoving, 3);
        const Bytes source = test::MakePicture(Scene::kMoving, 64, 64, 2);
        EXPECT_TRUE(std::equal(source.begin(), source.end(), recorder.reconstructions[2].begin(), [](s32 a, s32 b) {
            return std::abs(a - b) <= 5;
        })) << flags;
    }
}

TEST(H264EncStreams, FlatRunsFarFromTheRowQp) {
    for (const u32 flags : {0x100u, 0x8000u}) {
        VidEncParam record = WithQp(Record(80, 64, flags), 51);
        record.tCodec.l32CaptureRate = 50;
        Recorder recorder(record);
        recorder.Encode(Scene::kCard);
        EXPECT_EQ(recorder.Handle().mbInfo[0].qp, 20);
        EXPECT_EQ(recorder.Handle().mbInfo[1].qp, 51);
        EncodeEveryScene(recorder);
        recorder.ExpectDecodes();
    }
}

TEST(H264EncStreams, ChangedToolsBeginWithAKeyPictureInEveryBand) {
    const Items threeBands({}, 3);
    Recorder recorder(Record(64, 96, 0x80, threeBands.List()));
    recorder.EncodeMany(Scene::kMoving, 2);
    for (const u32 flags : kAllFlags) {
        for (const s32 type : {VID_PICTURE_I, VID_PICTURE_P}) {
            ASSERT_EQ(recorder.SetParam(Record(64, 96, flags)), 0u);
            recorder.Encode(Scene::kMoving);
            EXPECT_EQ(recorder.output.l32PictureType, type) << flags;
        }
    }
    recorder.ExpectDecodes();
}

TEST(H264EncStreams, ErrorResilienceFromOpenOrInMidStream) {
    const VidSwitchItem preset = {VID_ITEM_ENC_ERROR_RESILIENCE, 2};
    for (const u32 flags : kAllFlags) {
        SCOPED_TRACE(flags);
        Recorder recorder(Record(112, 96, flags, flags & 0x28100 ? &preset : nullptr));
        recorder.EncodeMany(Scene::kMoving, 2);
        recorder.SetParam(Record(112, 96, flags, &preset));
        recorder.EncodeMany(Scene::kMoving, 2);
        recorder.Encode(Scene::kMoving, true);
        EXPECT_EQ(std::ranges::count(UnitTypes(recorder.pictures.back()), kNalIdrSlice), 4);
        recorder.EncodeMany(Scene::kMoving, 4);
        recorder.ExpectDecodes();
    }
}

std::set<s32> IntraMacroblocks(const H264EncHandle& encoder) {
    std::set<s32> addresses;
    for (s32 i = 0; i < encoder.layout.Macroblocks(); ++i)
        if (IsIntra(encoder.mbInfo[i].mbType)) addresses.insert(i);
    return addresses;
}

TEST(H264EncStreams, RefreshGoesRoundThroughAllBands) {
    const Items twoBands({}, 2);
    Recorder recorder(WithQp(Record(64, 32, 0x200, twoBands.List()), 20));
    const auto setRefresh = [&](s32 count) {
        const VidIntraRefreshItem item = {VID_ITEM_ENC_INTRA_REFRESH, count, 0};
        recorder.SetParam(WithQp(Record(64, 32, 0x200, &item), 20));
    };
    const auto next = [&] { return recorder.Encode(Scene::kStill), IntraMacroblocks(recorder.Handle()); };
    next();
    setRefresh(3);
    for (const std::set<s32>& run : {std::set{0, 1, 2}, {3, 4, 5}, {6, 7}, {0, 1, 2}}) {
        EXPECT_EQ(next(), run);
        setRefresh(-1);
    }
    setRefresh(0);
    recorder.Handle().regions = {2, {{1, 1}, {6, 7}}};
    EXPECT_EQ(next(), (std::set{1, 6, 7}));
    EXPECT_EQ(next(), std::set<s32>{});
    recorder.ExpectDecodes();
}

TEST(H264EncStreams, SlicesFitASmallWorkBufferWithTheLargestMacroblocks) {
    const VidSwitchItem size = {VID_ITEM_ENC_BS_SIZE, 1400};
    for (const u32 flags : {0x18u, 0x200u, 0x10000u}) {
        Recorder recorder(WithQp(Record(96, 64, flags, &size), 0));
        recorder.EncodeMany(Scene::kNoise, 2);
        EXPECT_GT(UnitsOf(recorder.pictures[1], false).size(), 4u);
        recorder.ExpectDecodes();
    }
}

TEST(H264EncStreams, UnitsAndDigestOfAnInterlacedKeyPicture) {
    const VidSwitchItem digest = {VID_ITEM_ENC_MD5_SEI, 1};
    Recorder recorder(WithFields(Record(32, 32, 0, &digest)));
    recorder.Encode(Scene::kMoving);
    const Bytes& picture = recorder.pictures[0];
    EXPECT_EQ(UnitTypes(picture), (std::vector<s32>{kNalSps, kNalPps, kNalSei, kNalIdrSlice, kNalSlice, kNalSei}));
    const std::vector<Bytes> units = UnitsOf(picture, false);
    EXPECT_EQ(Bytes(units[0].begin(), units[0].begin() + 4), (Bytes{0x27, 77, 0, 30}));
    EXPECT_EQ(std::string(units[2].begin() + 19, units[2].end()), std::string("V603FIELD\0\x80", 11));
    const Md5Digest sum = Md5::Of(picture.data(), picture.size() - 48);
    EXPECT_TRUE(std::equal(sum.begin() + 8, sum.end(), picture.end() - 9));
}

// With the limit of item 405 a picture of noise does not fit at QP 0.
TEST(H264EncStreams, APictureThatDoesNotFitLeavesNoTrace) {
    struct Case {
        s32 bands;
        bool fields;
        u32 error;
    };
    constexpr u32 kOverflow = kErrors["ERR_VID_H264ENC_BS_BUFFER_OVERFLOW"],
                  kTooLong = kErrors["ERR_VID_H264ENC_MAX_FRAME_LEN"];
    for (const Case c : {Case{1, false, kOverflow}, {1, true, kOverflow}, {4, false, kTooLong}, {4, true, kOverflow}}) {
        const Items items({{VID_ITEM_ENC_LARGE_OUTPUT, 1}}, c.bands);
        const VidEncParam record = WithQp(Record(64, 128, 0x200, items.List()), 0);
        Recorder recorder(c.fields ? WithFields(record) : record);
        for (const s32 type : {VID_PICTURE_I, VID_PICTURE_P, VID_PICTURE_I}) {
            EXPECT_EQ(recorder.Encode(Scene::kNoise, type == VID_PICTURE_I), c.error);
            EXPECT_EQ(recorder.Encode(Scene::kCard), 0u);
            EXPECT_EQ(recorder.output.l32PictureType, type);
        }
        // A key picture that fails again and again does not keep the others from coming.
        for (s32 i = 0; i < 2; ++i)
            EXPECT_EQ(recorder.Encode(Scene::kNoise, true), c.error);
        recorder.EncodeMany(Scene::kMoving, 1);
        EXPECT_EQ(recorder.output.l32PictureType, VID_PICTURE_P);
        recorder.EncodeMany(Scene::kMoving, 25);
        EXPECT_FALSE(recorder.Handle().counter.keyOwed);
        recorder.ExpectDecodes();
    }
}

// Some of these pictures fit without their digest but not with it.
TEST(H264EncStreams, ADigestThatDoesNotFitFailsItsPicture) {
    const Items items({{VID_ITEM_ENC_LARGE_OUTPUT, 1}, {VID_ITEM_ENC_MD5_SEI, 1}});
    Recorder recorder(Record(16, 16, 0x200, items.List()));
    s32 lostToDigests = 0;
    for (s32 qp = 30; qp >= 10; --qp) {
        recorder.SetParam(WithQp(recorder.param, qp));
        lostToDigests += recorder.Encode(Scene::kNoise) == kErrors["ERR_VID_H264ENC_MAX_FRAME_LEN"];
        recorder.SetParam(WithQp(recorder.param, 40));
        recorder.EncodeMany(Scene::kMoving, 1);
    }
    EXPECT_GT(lostToDigests, 0);
    recorder.ExpectDecodes();
}

TEST(H264EncStreams, TooManySlicesOrPackets) {
    for (const auto& [packets, bands, slices, fits] : {std::tuple{0, 1, 150, true},
                                                       {0, 1, 300, false},
                                                       {0, 3, 300, false},
                                                       {1, 1, 100, true},
                                                       {1, 1, 150, false},
                                                       {1, 3, 150, false}}) {
        const Items items({}, bands);
        VidEncParam record = Record(320, 240, 0x100, items.List());
        record.tCodec.l32PacketMode = packets;
        Recorder recorder(record);
        const VidIntraRefreshItem item = {VID_ITEM_ENC_INTRA_REFRESH, -1, slices};
        recorder.SetParam(Record(320, 240, 0x100, &item));
        EXPECT_EQ(recorder.Encode(Scene::kCard), fits ? 0 : kErrors["ERR_VID_H264ENC_MAX_SLICE_NUM"]);
        recorder.ExpectDecodes();
    }
}

}  // namespace
}  // namespace orv::h264enc
