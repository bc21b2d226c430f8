#include "vtbackend/IO/CD/CDDevice.h"

#include "vtbackend/core/AppConstants.h"
#include "vtbackend/core/StringTokenizer.h"
#include "vtbackend/IO/CD/CDTrack.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace vtb {

namespace {

using vidavad::UTF16String;
using vidavad::UTF8String;

constexpr auto kSectorsPerSecond = static_cast<std::uint32_t>(cd::kSectorsPerSecond);
constexpr std::uint32_t kLongestQueryAnswer = 4096, kLongestReadAnswer = 65536;
constexpr const char16_t* kUnknownSender = u"undefined";
constexpr const char16_t* kEndOfList = u".";

UTF16String Number(std::uint32_t inNumber) {
    return vidavad::utility::AsciiToUTF16(std::to_string(inNumber));
}

/// A word inside a command, where "+" separates words and "&" ends them.
UTF16String Word(const UTF16String& inText) {
    UTF8String word;
    for (const char byte : vidavad::utility::UTF16to8(inText)) {
        const bool isPlain = (byte >= 'a' && byte <= 'z') || (byte >= 'A' && byte <= 'Z') ||
                             (byte >= '0' && byte <= '9') || (byte && std::strchr("-._~", byte));
        char encoded[4];
        std::snprintf(encoded, sizeof encoded, "%%%02X", static_cast<unsigned char>(byte));
        word += byte == ' ' ? "_" : isPlain ? UTF8String(1, byte) : encoded;
    }
    return vidavad::utility::AsciiToUTF16(word);
}

std::vector<UTF16String> Split(const UTF16String& inText, char16_t inDelimiter) {
    std::vector<UTF16String> tokens;
    StringTokenizer tokenizer{&inText, UTF16String(1, inDelimiter), 0, true};
    for (UTF16String token; tokenizer.position != StringTokenizer::kEnd;) {
        StringTokenizer::NextToken(tokenizer, token);
        if (!token.empty()) tokens.push_back(token);
    }
    return tokens;
}

std::vector<UTF16String> SplitLines(const UTF8String& inResponse) {
    using namespace vidavad::utility;
    return Split(ConvertLineEndings(UTF8to16(inResponse), kLineEnding_CR), u'\r');
}

/// What stands between the status line and the end mark.
std::vector<UTF16String> GetListLines(const std::vector<UTF16String>& inLines) {
    const auto end = std::find(inLines.begin() + 1, inLines.end(), kEndOfList);
    return {inLines.begin() + 1, end};
}

UTF16String Trim(const UTF16String& inText) {
    constexpr const char16_t* kBlanks = u" \t";
    const std::size_t first = inText.find_first_not_of(kBlanks);
    if (first == inText.npos) return {};
    return inText.substr(first, inText.find_last_not_of(kBlanks) + 1 - first);
}

/// The text after a keyword such as "DGENRE=", and null for other lines.
bool TakeValue(const UTF16String& inLine, const char16_t* inKeyword, UTF16String& ioValue) {
    const UTF16String keyword = inKeyword;
    if (inLine.compare(0, keyword.size(), keyword) != 0) return false;
    ioValue += inLine.substr(keyword.size());  // long values come in pieces
    return true;
}

/// "Artist / Album"; slashes without blanks may belong to a name.
void SplitDiscTitle(const UTF16String& inTitle, UTF16String& outArtist, UTF16String& outAlbum) {
    const std::size_t spaced = inTitle.find(u" / ");
    const std::size_t slash = spaced == inTitle.npos ? inTitle.find(u'/') : spaced + 1;
    outArtist = inTitle.substr(0, slash);
    outAlbum = slash == inTitle.npos ? inTitle : inTitle.substr(slash + 1);
}

}  // namespace

CDDevice::CDDevice() : mUser(kUnknownSender), mHost(kUnknownSender) {
    SetServer({});
}

const CDDevice::Track& CDDevice::GetTrack(std::uint32_t inTrack) const {
    static const Track kNone;
    return inTrack < mTracks.size() ? mTracks[inTrack] : kNone;
}

std::uint32_t CDDevice::GetTrackBytes(std::uint32_t inTrack) const {
    return GetTrackSectorLength(inTrack) * static_cast<std::uint32_t>(cd::kBytesPerSector);
}

std::uint32_t CDDevice::GetTrackSeconds(std::uint32_t inTrack) const {
    return GetTrackSectorLength(inTrack) / kSectorsPerSecond;
}

std::uint32_t CDDevice::GetSectorCount() const {
    std::uint32_t sectors = 0;
    for (const Track& track : mTracks) sectors += track.length;
    return sectors;
}

std::uint32_t CDDevice::GetEndSector() const {
    return mTracks.empty() ? 0 : mTracks.back().start + mTracks.back().length;
}

std::uint32_t CDDevice::GetDiscSeconds() const {
    return mTracks.empty() ? 0 : (GetEndSector() - mTracks.front().start) / kSectorsPerSecond;
}

void CDDevice::SetServer(const UTF16String& inName) {
    const auto& settings = vidavad::debug::DebugDatabase::Instance();
    mServer = inName.empty() ? vidavad::utility::UTF8to16(settings.GetEntry("CDDB.Server", "")) : inName;
}

void CDDevice::SetEmail(const UTF16String& inAddress) {
    const std::size_t at = inAddress.find(u'@');
    const UTF16String user = inAddress.substr(0, at);
    const UTF16String host = at == inAddress.npos ? UTF16String() : inAddress.substr(at + 1);
    mUser = user.empty() ? kUnknownSender : user;
    mHost = host.empty() ? kUnknownSender : host;
}

// The published disc id: the digit sum of the tracks' starts, the playing time, the count of tracks.

std::uint32_t CDDevice::SumDigits(std::uint32_t inNumber) {
    std::uint32_t sum = 0;
    for (; inNumber; inNumber /= 10) sum += inNumber % 10;
    return sum;
}

/// A difference of whole seconds, as the id was defined, and not the whole seconds of a difference.
std::uint32_t CDDevice::GetPlayingSeconds() const {
    if (mTracks.empty()) return 0;
    const auto getSecond = [](std::uint32_t inSector) { return (inSector + cd::kLeadInSectors) / kSectorsPerSecond; };
    return getSecond(GetEndSector()) - getSecond(mTracks.front().start);
}

std::uint32_t CDDevice::CalculateDiscID() const {
    std::uint32_t digits = 0;
    for (const Track& track : mTracks) digits += SumDigits(track.start / kSectorsPerSecond + cd::kLeadInSeconds);
    return digits % 255 << 24 | GetPlayingSeconds() << 8 | GetTrackCount();
}

UTF16String CDDevice::GetDiscID() const {
    char text[9];
    std::snprintf(text, sizeof text, "%08x", CalculateDiscID());
    return vidavad::utility::AsciiToUTF16(text);
}

// Questions

void CDDevice::GetQueryCommandString(UTF16String& outCommand) const {
    outCommand.clear();
    if (mTracks.empty()) return;
    outCommand = u"cmd=cddb+query+" + GetDiscID() + u"+" + Number(GetTrackCount());
    AppendTrackInfoString(outCommand);
    AppendHelloCommandString(outCommand);
}

void CDDevice::AppendTrackInfoString(UTF16String& ioCommand) const {
    for (const Track& track : mTracks) ioCommand += u"+" + Number(track.start + cd::kLeadInSectors);
    ioCommand += u"+" + Number(GetPlayingSeconds() + cd::kLeadInSeconds);
}

void CDDevice::AppendHelloCommandString(UTF16String& ioCommand) const {
    ioCommand += u"&hello=" + Word(mUser) + u"+" + Word(mHost) + u"+" + Word(AppConstants::GetAppName()) + u"+" +
                 Word(AppConstants::GetVersionBuild(AppConstants::kVersionType_Number)) + u"&proto=6";
}

void CDDevice::GetReadCommandString(const UTF16String& inRecord, UTF16String& outCommand) const {
    outCommand.clear();
    const std::vector<UTF16String> words = Split(inRecord, u' ');
    if (words.size() < 3) return;
    outCommand = u"cmd=cddb+read+" + Word(words[0]) + u"+" + Word(words[1]);
    AppendHelloCommandString(outCommand);
}

bool CDDevice::Ask(const UTF16String& inCommand, std::uint32_t inLongestAnswer, UTF8String& outAnswer) {
    outAnswer.clear();
    Connection connection = CreateConnection();
    if (!IsConnectionValid(connection)) return false;
    std::vector<std::uint8_t> answer(inLongestAnswer);
    const bool isAnswered =
        !inCommand.empty() && SendHttpRequest(connection, inCommand, answer.data(), inLongestAnswer);
    if (isAnswered) outAnswer = reinterpret_cast<const char*>(answer.data());
    DisposeConnection(connection);
    return true;
}

CDDevice::StatusCode CDDevice::QueryRecords() {
    mRecords.clear();
    mCurrentRecord = 0;
    UTF16String command;
    UTF8String answer;
    GetQueryCommandString(command);
    return Ask(command, kLongestQueryAnswer, answer) ? ParseQueryResponse(answer) : kStatus_NoConnection;
}

bool CDDevice::ReadRecord(int inIndex, bool inTitleCase) {
    if (inIndex >= RecordCount()) return false;
    if (inIndex < 0) {
        mRecords.clear();
        mCurrentRecord = 0;
        return true;
    }
    UTF16String command;
    UTF8String answer;
    GetReadCommandString(mRecords[static_cast<std::size_t>(inIndex)], command);
    if (!Ask(command, kLongestReadAnswer, answer) || !ParseReadResponse(answer, inTitleCase)) return false;
    mCurrentRecord = inIndex;
    return true;
}

// Answers. They begin with a three-digit status: 200 one match, 210 and 211 a list.

CDDevice::StatusCode CDDevice::ParseQueryResponse(const UTF8String& inResponse) {
    constexpr std::size_t kStatusLength = 4;  // with the blank
    if (inResponse.compare(0, 3, "200") == 0) {
        const std::vector<UTF16String> lines = SplitLines(inResponse);
        mRecords.push_back(lines.front().size() > kStatusLength ? lines.front().substr(kStatusLength) : UTF16String());
        return kStatus_OneMatch;
    }
    if (inResponse.compare(0, 2, "21") != 0) return kStatus_NothingFound;

    const std::size_t before = mRecords.size();
    const std::vector<UTF16String> lines = SplitLines(inResponse);
    if (lines.size() >= 3) {
        const std::vector<UTF16String> records = GetListLines(lines);
        mRecords.insert(mRecords.end(), records.begin(), records.end());
    }
    if (inResponse.compare(0, 3, "210") == 0) return kStatus_SeveralMatches;
    return mRecords.size() == before + 1 ? kStatus_OneMatch : kStatus_InexactMatches;
}

/// False, and no change, for anything but a whole record.
bool CDDevice::ParseReadResponse(const UTF8String& inResponse, bool inTitleCase) {
    const std::vector<UTF16String> lines = SplitLines(inResponse);
    if (inResponse.compare(0, 2, "21") != 0 || lines.size() < 3) return false;

    UTF16String discTitle, genre, year;
    std::vector<UTF16String> titles(mTracks.size());
    for (const UTF16String& line : GetListLines(lines)) {
        if (TakeValue(line, u"DTITLE=", discTitle) || TakeValue(line, u"DGENRE=", genre) ||
            TakeValue(line, u"DYEAR=", year))
            continue;
        UTF16String numbered;
        std::uint32_t track = 0;
        if (!TakeValue(line, u"TTITLE", numbered)) continue;
        const std::size_t equals = numbered.find(u'=');
        if (equals == numbered.npos || !vidavad::utility::StringToNumber(numbered.substr(0, equals), track)) continue;
        if (track < titles.size()) titles[track] += numbered.substr(equals + 1);
    }

    const auto finish = [&](const UTF16String& inText) {
        return inTitleCase ? vidavad::utility::ToTitleCase(Trim(inText)) : Trim(inText);
    };
    SplitDiscTitle(discTitle, mArtist, mAlbum);
    mArtist = finish(mArtist);
    mAlbum = finish(mAlbum);
    mGenre = finish(genre);
    mYear = 0;
    vidavad::utility::StringToNumber(Trim(year), mYear);
    for (std::size_t i = 0; i < titles.size(); ++i) mTracks[i].title = finish(titles[i]);
    return true;
}

}  // namespace vtb
