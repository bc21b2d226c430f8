/// What a disc drive and a look-up server answer.
#include "fuzz/Fuzzer.h"
#include "support/DiscImage.h"

#include <algorithm>
#include <cstring>
#include <memory>

namespace {

/// Gives the parts of an input, one after the other, as its answers.
class Drive : public vtb::ScsiDrive {
public:
    // Drive hands out at most this many bytes per command, and MakeSamples pads each answer to the
    // same length. A command that asks for fewer takes only those, so the next one goes on inside
    // the same part.
    static constexpr std::size_t kPart = 64;

    explicit Drive(std::string inAnswers) : mAnswers(std::move(inAnswers)) {}
    // A command without a buffer uses up nothing. Once the answers have run out, count is 0: the
    // command still succeeds and outData stays as it was.
    bool Execute(const std::vector<std::uint8_t>&, void* outData, std::uint32_t inLength, std::uint32_t) override {
        if (!outData) return true;
        const std::size_t count = std::min({std::size_t(inLength), kPart, mAnswers.size()});
        std::memcpy(outData, mAnswers.data(), count);
        mAnswers.erase(0, count);
        return true;
    }

private:
    std::string mAnswers;
};

/// A disc of one track that a server knows.
class KnownDisc : public vtb::CDDevice {
public:
    explicit KnownDisc(std::string inAnswer) : mAnswer(std::move(inAnswer)) { mTracks.push_back({0, 33000, true, {}}); }
    void Close() override {}
    bool Lock(bool) override { return true; }
    bool Inject() override { return true; }
    bool Eject() override { return true; }
    bool IsReady() override { return true; }
    std::uint32_t MaxReadSpeed() override { return 0; }
    std::uint32_t MaxBufferSize() override { return 0; }
    bool SetDriveSpeed(std::uint32_t) override { return true; }
    bool Read(std::uint32_t, std::uint32_t, std::uint8_t*) override { return false; }
    Connection CreateConnection() override { return {}; }
    // The empty connection out of CreateConnection passes as valid, so that a look-up is not
    // turned away before it sends its request.
    bool IsConnectionValid(const Connection&) const override { return true; }
    void DisposeConnection(Connection&) override {}
    // The same text answers each request, so one input serves as the reply to a search and as a
    // record. At most inSize - 1 bytes are copied: a buffer of 64 takes 63.
    bool SendHttpRequest(const Connection&, const vidavad::UTF16String&, std::uint8_t* outAnswer,
                         std::uint32_t inSize) override {
        std::memcpy(outAnswer, mAnswer.data(), std::min<std::size_t>(mAnswer.size(), inSize - 1));
        return true;
    }

private:
    const std::string mAnswer;
};

}  // namespace

std::vector<std::string> fuzz::MakeSamples() {
    const auto part = [](std::initializer_list<int> inBytes) {
        std::string text(inBytes.begin(), inBytes.end());
        text.resize(Drive::kPart);
        return text;
    };
    // Only the first sample is made for the drive; the others are replies of a server. The lengths
    // in the tables leave out their own two bytes: 26 is 2 for the track numbers and 3 entries of
    // 8, and 24 is 2 and 2 entries of 11.
    return {part({0, 0, 0, 0, 0x2A}) +                                                   // abilities
                part({0, 26, 1,    2, 0, 16, 1, 0, 0, 0, 2, 0, 0, 16, 2, 0, 0, 0, 9, 0,  // two tracks
                      0, 16, 0xAA, 0, 0, 5,  0, 0}) +                                    // and their end
                part({0, 24, 1, 2, 1, 16, 0, 0xA2, 0, 0, 0, 0, 0, 8, 0, 2, 16, 0, 0xA2, 0, 0, 0, 0, 5, 0, 0}),
            "200 rock 0201b801 Ann / Songs\r\n", "211 close\r\nrock 1 one\r\nrock 2 two\r\n.\r\n",
            "210 rock 0201b801\r\n# a comment\r\nDTITLE=Ann / Songs\r\nDYEAR=1999\r\nTTITLE0=first\r\n.\r\n"};
}

void fuzz::Read(const std::string& inInput, const std::u16string&) {
    static std::string sAnswers;
    // Made once and kept for all inputs. The function inside reads sAnswers when it is called and
    // gives each Drive a copy, so sAnswers must be set before Open.
    static test::DiscDrive sDrive([](const vidavad::UTF16String&) { return std::make_unique<Drive>(sAnswers); });
    sAnswers = inInput;
    if (const auto device = sDrive.Open()) {
        // Asks once more than there are tracks: for a count of 2 it passes 0, 1 and 2, and for a
        // count of 0 it still passes 0.
        for (std::uint32_t i = 0; i <= device->GetTrackCount(); ++i) device->GetTrackSeconds(i);
        device->GetDiscID();
    }
    const boost::intrusive_ptr<vtb::CDDevice> disc = new KnownDisc(inInput);
    disc->QueryRecords();
    // The count comes out of the damaged reply and may be huge, so no more than three records are
    // read.
    for (int i = 0; i < std::min(disc->RecordCount(), 3); ++i) disc->ReadRecord(i, true);
}
