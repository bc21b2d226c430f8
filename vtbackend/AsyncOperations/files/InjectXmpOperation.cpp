/*
 * Turns a request to save metadata into one call of WriteMetadataInPlace, and its plain yes or no
 * into a status and an error text. Requests that cannot succeed are refused before the file is
 * touched, and a cancel counts only up to the write.
 */
#include "vtbackend/AsyncOperations/files/InjectXmpOperation.h"

#include "vtbackend/AsyncOperations/files/MetadataInPlace.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/WorkMark.h"

namespace vtb {

// The metadata are cloned, so the caller may go on changing its own; null is kept and refused in
// Process.
InjectXmpOperation::InjectXmpOperation(const vidavad::UTF16String& inProgressDescription,
                                       const vidavad::UTF16String& inGeneralDescription,
                                       const vidavad::UTF16String& inPath,
                                       const boost::intrusive_ptr<XmpMetadata>& inMetadata, int inHandlerID)
    : AsyncOperation(inProgressDescription, inGeneralDescription),
      mPath(inPath),
      mMark(std::in_place, *this, vidavad::filesupport::File(inPath)),
      mMetadata(inMetadata ? inMetadata->Clone() : nullptr),
      mHandlerID(static_cast<std::uint32_t>(inHandlerID)) {}

void InjectXmpOperation::Process() {
    const auto text =
        vidavad::ZString("$$$/VtBackEnd/InjectXmpOperation/Error=There was a problem saving the metadata.");
    if (!mMetadata || mPath.empty()) FailOperation(text);
    if (FerroHost::Instance().KeepsXmpPacketOf(mPath)) {
        FailOperation(
            vidavad::ZString("$$$/VtBackEnd/InjectXmpOperation/OnlyBySaving=The metadata of this file can only be "
                             "changed by saving the file."));
    }
    if (SetProgress(33.0f)) return;
    const bool isWritten = WriteMetadataInPlace(*mMetadata, mPath, mHandlerID);
    // Has to come before the next SetProgress: a cancel heeded there would report a file as
    // cancelled that has already changed.
    if (isWritten) IgnoreCancel();
    SetProgress(66.0f);
    // Looked up only after a failed write, to choose the text that tells the reason.
    if (!isWritten && vidavad::filesupport::WorkMark::IsOn(vidavad::filesupport::File(mPath))) {
        FailOperation(
            vidavad::ZString("$$$/VtBackEnd/InjectXmpOperation/InWork=The metadata of this file cannot be changed "
                             "while it is saved, copied or recorded."));
    }
    if (!isWritten) FailOperation(text);
    SetProgress(100.0f);
}

}  // namespace vtb
