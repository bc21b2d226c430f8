/// Temporary audio of processes that were killed. It lies in the temp folders until somebody removes it, but may still
/// be wanted: a crashed run can be recovered from a folder that only its host knows. So each run with such a folder
/// leaves a note of it beside its temporary files.
#pragma once

#include "vtbackend/layers/vidavad/Types.h"

namespace vtb::afs {

/// Whether the engine gives such names: the prefix, an identifier, and of a note its extension.
bool IsTempFileName(const vidavad::UTF16String& inName, const vidavad::UTF16String& inPrefix);

/// Deletes the temporary files, and notes, in a folder that no running process holds and no recovery data names.
/// inPrefix is what the names of such files begin with.
void DeleteLeftoverTempFiles(const vidavad::UTF16String& inFolder, const vidavad::UTF16String& inPrefix);

/// Once the recovery data names the temporary files, and before audio goes into them.
void NoteRecoveryFolder(const vidavad::UTF16String& inFolder, const vidavad::UTF16String& inPrefix,
                        const vidavad::UTF16String& inRecoveryFolder);

}  // namespace vtb::afs
