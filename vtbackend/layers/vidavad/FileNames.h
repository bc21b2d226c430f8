/// Names that disks take, and files that lost theirs.
#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"

namespace vidavad::filesupport {

/// The name made of the three. Where it is longer than disks take, the title or the extension, whichever is longer,
/// gives way, one character after the other.
UTF16String MakeFileName(UTF16String inTitle, const UTF16String& inSuffix, UTF16String inExtension);

/// Deletes what killed saves of this target left behind: the temporary files of SafeSave that nobody has locked or
/// changed for an hour.
void DeleteLeftoversOfSaves(const File& inTarget);

/// Deletes a link, and leaves alone what it leads to. To be called before a file is saved under a name that nobody
/// chose, such as one beside a song: a link there came with the song, and could lead to any of the user's files.
void DeleteLink(const File& inPath);

}  // namespace vidavad::filesupport
