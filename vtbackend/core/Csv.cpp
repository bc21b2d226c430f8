#include "vtbackend/core/Csv.h"

#include "vtbackend/layers/vidavad/FileNames.h"

#include <algorithm>
#include <stdexcept>
#include <string_view>

namespace vtb::csv {

using namespace vidavad::filesupport;

namespace {

constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
// A file of nothing but separators takes forty times its size in memory.
constexpr std::int64_t kLargestFile = 64 << 20;
constexpr std::size_t kMostFields = 4'000'000;
constexpr char kSeparator = '\t', kQuote = '"', kEscape = '\\';

/// Splits one line into fields. Two quotes in a row stand for an escaped one; that is settled before anything else, so
/// the second character of an escape can be the first of such a pair.
class LineReader {
public:
    /// The column count is a guess. ioFieldsLeft: how many more the document may have.
    LineReader(std::string_view inLine, std::size_t inColumns, std::size_t& ioFieldsLeft)
        : mLine(inLine), mFieldsLeft(ioFieldsLeft) {
        mRecord.reserve(inColumns);
    }

    Record Read() {
        AddField();
        for (TakePlainText(); !mLine.empty(); TakePlainText()) {
            if (mLine.starts_with("\"\"")) {
                TakeCharacter(kEscape);
                mLine.remove_prefix(1);
            }
            TakeCharacter(mLine.front());
            mLine.remove_prefix(1);
        }
        if (mIsEscaped) throw std::runtime_error("a line ends within an escape");
        return std::move(mRecord);
    }

private:
    static bool HasMeaning(char inCharacter) {
        return inCharacter == kSeparator || inCharacter == kQuote || inCharacter == kEscape;
    }

    void AddField() {
        if (mFieldsLeft == 0) throw std::runtime_error("too many fields");
        --mFieldsLeft;
        mRecord.emplace_back();
    }

    void TakePlainText() {
        if (mIsEscaped) return;
        const auto end = std::find_if(mLine.begin(), mLine.end(), HasMeaning);
        mRecord.back().append(mLine.begin(), end);
        mLine.remove_prefix(static_cast<std::size_t>(end - mLine.begin()));
    }

    void TakeCharacter(char inCharacter) {
        if (mIsEscaped) {
            TakeEscaped(inCharacter);
        } else if (inCharacter == kEscape) {
            mIsEscaped = true;
        } else if (inCharacter == kQuote) {
            mIsQuoted = !mIsQuoted;
        } else if (inCharacter == kSeparator && !mIsQuoted) {
            AddField();
        } else {
            mRecord.back() += inCharacter;
        }
    }

    void TakeEscaped(char inCharacter) {
        if (inCharacter != kQuote && inCharacter != kEscape && inCharacter != 'n')
            throw std::runtime_error("unknown escape");
        mRecord.back() += inCharacter == 'n' ? '\n' : inCharacter;
        mIsEscaped = false;
    }

    std::string_view mLine;  // what is left of it
    std::size_t& mFieldsLeft;
    Record mRecord;
    bool mIsQuoted = false, mIsEscaped = false;
};

std::string ReadAll(const File& inFile) {
    IPlatformByteStream stream(inFile);
    if (stream.Length() > kLargestFile) throw std::runtime_error("no table is as large");
    std::string text(static_cast<std::size_t>(stream.Length()), '\0');
    stream.ReadBlock(text.data(), text.size());
    return text;
}

/// Takes the next line off the text, without its end: LF or CR LF.
std::string_view TakeLine(std::string_view& ioText) {
    const auto end = ioText.find('\n');
    auto line = ioText.substr(0, end);
    ioText.remove_prefix(end == ioText.npos ? ioText.size() : end + 1);
    if (end != ioText.npos && line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

std::string BuildText(const Document& inDocument) {
    std::string text(kByteOrderMark);
    for (const auto& record : inDocument) {
        for (std::size_t i = 0; i < record.size(); ++i) {
            if (i > 0) text += kSeparator;
            text += record[i];
        }
        text += "\r\n";
    }
    return text;
}

}  // namespace

Field QuoteIfNeeded(const Field& inField) {
    Field field;
    for (const char character : inField) {
        if (character == '\n' || character == '\r') continue;
        if (character == kQuote || character == kEscape) field += character;
        field += character;
    }
    // The reader pairs quotes before anything else: a field of nothing but quotes would lose its enclosing ones.
    const bool isOnlyQuotes = field.find_first_not_of(kQuote) == field.npos;
    const bool isEnclosed = !isOnlyQuotes && field.find_first_of("\t\"") != field.npos;
    return isEnclosed ? kQuote + field + kQuote : field;
}

void AddFieldToRecord(Record& ioRecord, const Field& inField) {
    ioRecord.push_back(QuoteIfNeeded(inField));
}

bool WriteDocumentToFile(const File& inFile, const Document& inDocument) {
    try {
        const auto text = BuildText(inDocument);
        ReplaceFile(inFile, [&](const File& inNew) {
            OPlatformByteStream stream(inNew);
            stream.WriteBlock(text.data(), text.size());
            stream.Close();
        });
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

bool ParseDocumentFromFile(const File& inFile, Document& outDocument) {
    if (!inFile.Exists()) return false;
    try {
        const auto contents = ReadAll(inFile);
        std::string_view text = contents;
        if (text.starts_with(kByteOrderMark)) text.remove_prefix(kByteOrderMark.size());
        outDocument.clear();
        std::size_t columns = 0, fieldsLeft = kMostFields;
        while (!text.empty()) {
            const auto line = TakeLine(text);
            if (!line.empty()) outDocument.push_back(LineReader(line, columns, fieldsLeft).Read());
            if (!outDocument.empty()) columns = outDocument.back().size();
        }
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

}  // namespace vtb::csv
