/// Small tables as text files: records of UTF-8 fields, separated by tabs.
#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"

#include <vector>

namespace vtb::csv {

using Field = vidavad::UTF8String;
using Record = std::vector<Field>;
using Document = std::vector<Record>;

/// The field as it is written. The reader gives it back unchanged but for line breaks, which never reach a file.
Field QuoteIfNeeded(const Field& inField);
/// Records that are to be written are built with it.
void AddFieldToRecord(Record& ioRecord, const Field& inField);

/// False when the file could not be written and put in place; it then stays as it was.
bool WriteDocumentToFile(const vidavad::filesupport::File& inFile, const Document& inDocument);
/// False when not all of the file could be read; the records before the damage are then in outDocument. A missing file
/// leaves outDocument as it was.
bool ParseDocumentFromFile(const vidavad::filesupport::File& inFile, Document& outDocument);

}  // namespace vtb::csv
