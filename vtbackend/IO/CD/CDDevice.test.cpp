/*
 * Tests CDDevice against a simulated disc and lookup server: a DiscDrive offers a DiscImage as a
 * drive, and a LookupServer gives a prepared answer and keeps the request. They cover finding and
 * locking a drive, closing it amid a read, which track layouts open and read back, and the lookup
 * by disc id with its failures and time limit. The steps of the lookup test share one device, so
 * their order matters.
 */
#include "vtbackend/IO/CD/CDDevice.h"

#include "support/DiscImage.h"
#include "support/LookupServer.h"
#include "vtbackend/IO/CD/HttpConnection.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <gtest/gtest.h>

#include <memory>
#include <thread>

using namespace vtb;

namespace {

std::vector<std::uint32_t> GetLengths(const CDDevice& inDevice) {
    std::vector<std::uint32_t> lengths;
    for (std::uint32_t i = 0; i < inDevice.GetTrackCount(); ++i) lengths.push_back(inDevice.GetTrackSectorLength(i));
    return lengths;
}

}  // namespace

TEST(CDDevice, DrivesAreFoundNamedAndLockTheirDisc) {
    test::DiscImage disc(test::DiscImage::Tracks{{300}});
    test::DiscDrive drive(disc);
    ASSERT_EQ(drive.GetManager().GetDeviceCount(), 1u);
    EXPECT_EQ(drive.GetManager().GetDeviceName(0, true), u"B: ACME Disc Reader 4");
    EXPECT_EQ(drive.GetManager().GetDeviceName(1, true), u"");
    EXPECT_FALSE(drive.GetManager().OpenDevice(1));
    auto device = drive.Open();
    EXPECT_TRUE(disc.isLocked);
    EXPECT_EQ(device->MaxReadSpeed(), 7056u);
    device->Close();
    EXPECT_FALSE(disc.isLocked);
    // Close() and the loss of the last reference must both unlock the disc, so it is opened again
    // and released without Close().
    device = drive.Open();
    EXPECT_TRUE(disc.isLocked);
    device = nullptr;
    EXPECT_FALSE(disc.isLocked);
}

/// Players read a disc on a thread of their own.
TEST(CDDeviceThreads, MayBeClosedWhileItIsRead) {
    // Passes commands on, but closes the device from a second thread in the middle of a read.
    // Joining that thread means that Close() returns before the command goes on: it may neither
    // wait for the read, which would hang here, nor destroy the drive that is still executing.
    struct ClosedMeanwhile : ScsiDrive {
        // inDevice refers to the test's own pointer, because this drive is made before
        // drive.Open() has returned a device.
        ClosedMeanwhile(std::unique_ptr<ScsiDrive> inDisc, boost::intrusive_ptr<CDDevice>& inDevice, bool& outIsGone)
            : disc(std::move(inDisc)), device(inDevice), isGone(outIsGone) {}
        ~ClosedMeanwhile() override { isGone = true; }
        bool Execute(const std::vector<std::uint8_t>& inCommand, void* outData, std::uint32_t inLength,
                     std::uint32_t inTimeLimit) override {
            constexpr std::uint8_t kRead = 0xBE;
            if (inCommand[0] == kRead) std::thread([&] { device->Close(); }).join();
            EXPECT_FALSE(isGone);
            return !isGone && disc->Execute(inCommand, outData, inLength, inTimeLimit);
        }
        const std::unique_ptr<ScsiDrive> disc;
        boost::intrusive_ptr<CDDevice>& device;
        bool& isGone;
    };
    test::DiscImage disc(test::DiscImage::Tracks{{300}});
    boost::intrusive_ptr<CDDevice> device;
    bool isGone = false;
    test::DiscDrive drive([&](const vidavad::UTF16String& inFile) {
        return std::make_unique<ClosedMeanwhile>(disc.GetOpener()(inFile), device, isGone);
    });
    device = drive.Open();
    std::vector<std::uint8_t> audio(device->GetTrackBytes(0));
    EXPECT_FALSE(device->Read(0, 300, audio.data()));
    EXPECT_TRUE(isGone);
    EXPECT_FALSE(disc.isLocked);
}

TEST(CDDevice, ContentsAreWhatCanBeRead) {
    using Lengths = std::vector<std::uint32_t>;
    // A track is its sectors, whether it is audio, and whether it opens a new session. Empty
    // lengths mean that the disc must not open: two tracks from 99 would need a number 100, while
    // 13 and 14 are fine.
    const struct {
        const char* name;
        std::vector<test::DiscImage::Track> tracks;
        std::uint8_t firstNumber;
        Lengths lengths;
    } cases[] = {
        {"two tracks, and not a sector of the lead-out", {{300}, {75}}, 1, {300, 75}},
        {"a disc that begins with track 13", {{300}, {75}}, 13, {300, 75}},
        {"a data session behind the music", {{300}, {75}, {1000, false, true}}, 1, {300, 75, 1000}},
        {"a session of music behind the music", {{300}, {75}, {100, true, true}}, 1, {300, 75, 100}},
        {"three sessions", {{300}, {75, false, true}, {50, true, true}}, 1, {300, 75, 50}},
        {"a track number that no disc has", {{300}}, 0, {}},
        {"more tracks than a disc has", {{300}, {75}}, 99, {}},
    };
    for (const auto& test : cases) {
        test::DiscImage disc(test.tracks, test.firstNumber);
        test::DiscDrive drive(disc);
        const auto device = drive.Open();
        ASSERT_EQ(device != nullptr, !test.lengths.empty()) << test.name;
        if (!device) continue;
        EXPECT_EQ(GetLengths(*device), test.lengths) << test.name;
        for (std::uint32_t i = 0; i < device->GetTrackCount(); ++i) {
            std::vector<std::uint8_t> audio(device->GetTrackBytes(i));
            // A data track is listed with its length, but reading it must fail. Audio has to match
            // the image byte for byte.
            EXPECT_EQ(device->Read(device->GetTrackSectorStart(i), device->GetTrackSectorLength(i), audio.data()),
                      device->IsTrackAudio(i))
                << test.name;
            EXPECT_TRUE(!device->IsTrackAudio(i) || audio == disc.GetTrack(i)) << test.name;
        }
    }
}

TEST(CDDevice, AsksByThePublishedIdAndShowsWhatTheServerSays) {
    test::DiscImage disc(test::DiscImage::Tracks{{33000}});
    test::DiscDrive drive(disc);
    const auto device = drive.Open();
    // 33000 sectors are 440 seconds, 0x01b8. The track starts at sector 150, second 2, whose digit
    // sum gives the leading 02; the last 01 counts the tracks.
    EXPECT_EQ(device->GetDiscID(), u"0201b801");
    // The @ divides user and host into two words. A plus would read as a space in the request, so
    // it is sent as %2B, and the space in the host becomes an underscore. The query's 442 is 440
    // seconds and the two before the first track.
    device->SetEmail(u"joe+cd@some host");
    {
        const test::LookupServer server(test::LookupServer::MakeAnswer("200 rock 0201b801 Ann/Bob / Songs\r\n"));
        device->SetServer(vidavad::utility::AsciiToUTF16(server.GetAddress()));
        EXPECT_EQ(device->QueryRecords(), CDDevice::kStatus_OneMatch);
        EXPECT_NE(server.GetRequest().find("cmd=cddb+query+0201b801+1+150+442&hello=joe%2Bcd+some_host+"),
                  std::string::npos)
            << server.GetRequest();
        EXPECT_NE(server.GetRequest().find("Host: " + server.GetAddress() + "\r\n"), std::string::npos);
    }
    {
        // Lines with the same key are joined with their blanks: "Ann/Bob / " and "more songs" need
        // them for the " / " that divides artist and album. TTITLE9 has no track on this disc, and
        // the year behind the closing dot must not replace 1999.
        const test::LookupServer server(test::LookupServer::MakeAnswer(
            "210 rock 0201b801\r\n# a comment\r\nDTITLE=Ann/Bob / \r\nDTITLE=more songs\r\n"
            "DYEAR=1999\r\nDGENRE= rock \r\nTTITLE0=first \r\nTTITLE0=part\r\nTTITLE9=x\r\n"
            ".\r\nDYEAR=2000\r\n"));
        device->SetServer(vidavad::utility::AsciiToUTF16(server.GetAddress()));
        ASSERT_TRUE(device->ReadRecord(0, true));
        EXPECT_NE(server.GetRequest().find("cmd=cddb+read+rock+0201b801&hello="), std::string::npos);
        EXPECT_EQ(device->GetArtist(), u"Ann/Bob");
        EXPECT_EQ(device->GetAlbum(), u"More Songs");
        EXPECT_EQ(device->GetGenre(), u"Rock");
        EXPECT_EQ(device->GetYear(), 1999u);
        EXPECT_EQ(device->GetTrackTitle(0), u"First Part");
    }
    for (const char* answer :
         {"HTTP/1.1 500 Sorry\r\nContent-Length: 0\r\n\r\n", "HTTP/1.1 200 OK\r\nContent-Length: 99\r\n\r\n210",
          "nonsense", "HTTP/1.1 200 OK\r\nContent-Length: 14\r\n\r\n401 not found\n"}) {
        const test::LookupServer server(answer);
        device->SetServer(vidavad::utility::AsciiToUTF16(server.GetAddress()));
        EXPECT_FALSE(device->ReadRecord(0, false)) << answer;
        // A failed read must keep the values of the record read earlier.
        EXPECT_EQ(device->GetYear(), 1999u);
        EXPECT_EQ(device->QueryRecords(), CDDevice::kStatus_NothingFound) << answer;
        EXPECT_FALSE(device->ReadRecord(0, false));
        // Leaves one match, so that the next round's ReadRecord(0) has a record to ask for.
        const test::LookupServer again(test::LookupServer::MakeAnswer("211 close\r\nrock 1 one\r\n.\r\n"));
        device->SetServer(vidavad::utility::AsciiToUTF16(again.GetAddress()));
        EXPECT_EQ(device->QueryRecords(), CDDevice::kStatus_OneMatch);
    }
    device->SetServer(u"127.0.0.1:1");
    EXPECT_EQ(device->QueryRecords(), CDDevice::kStatus_NoConnection);
}

TEST(CDDevice, AServerThatNeverAnswersIsGivenUp) {
    const test::LookupServer server("");
    // Open() merely connects, which a silent server may allow; Post() gives up after twice the
    // limit, here 100 ms.
    const auto connection = HttpConnection::Open(std::make_shared<HttpSession>(), server.GetAddress(), "test",
                                                 std::chrono::milliseconds(50));
    std::string answer;
    EXPECT_TRUE(!connection || !connection->Post("/", "question", answer));  // a busy machine may be late for either
}
