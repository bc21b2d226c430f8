/// By what a peak file knows the recording that it belongs to: date and size, at its end. Another version of the
/// recording may have its name, its length and an older date.
///
///     u32 magic            6C 24 21 00
///     i64 date             microseconds since 1970
///     i64 size             bytes
///
/// Files without it are those of other programs: they belong to what is not newer. Trouble with a file is a
/// file_exception.
#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"

namespace vtb::pk {

bool IsPeakFileOf(const vidavad::filesupport::File& inPeaks, const vidavad::filesupport::File& inRecording);
/// Also in place of an earlier mark.
void MarkPeakFile(const vidavad::filesupport::File& inPeaks, const vidavad::filesupport::File& inRecording);

}  // namespace vtb::pk
