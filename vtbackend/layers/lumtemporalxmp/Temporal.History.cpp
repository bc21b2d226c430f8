/*
 * Maintains the identity and the save history in a document's XMP packet. NewXMP or OpenXMP
 * attaches the packet that later calls work on, NoteChange gathers the changed parts, and
 * PrepareForSave writes them with a fresh instance ID, the dates and a history entry. BranchXMP
 * gives a derived document its own ID and a reference to its source.
 */
#include "vtbackend/layers/lumtemporalxmp/Temporal.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/xmp/Namespaces.h"

#include <ctime>

namespace lumtemporalxmp {

using namespace xmp::ns;

namespace {

std::string MakeID(const char* inKind) {
    return std::string("xmp.") + inKind + ":" + vidavad::utility::Guid::CreateUnique().AsUTF8String();
}

std::string GetNow() {
    // Taken as UTC, which the literal Z in the format promises. With a four-digit year the text
    // has 20 characters and fits the buffer.
    const std::time_t now = std::time(nullptr);
    std::tm time{};
    ::gmtime_r(&now, &time);
    char text[32];
    std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%SZ", &time);
    return text;
}

}  // namespace

void XMPDocOpsTemporal::NewXMP(TXMPMeta* ioMeta, const char* inMimeType, std::uint32_t inOptions) {
    // Must come first, since it sets mMeta, which the lines below write to.
    OpenXMP(ioMeta, inMimeType, inOptions);
    const std::string id = MakeID("did");
    mMeta->SetProperty(kMediaManagement, "DocumentID", id);
    // A new document is its own original, so both properties get the same ID.
    mMeta->SetProperty(kMediaManagement, "OriginalDocumentID", id);
    mMeta->SetProperty(kMediaManagement, "InstanceID", MakeID("iid"));
    // The packet may come with the history and source of another document, which must not pass to
    // this one.
    mMeta->DeleteProperty(kMediaManagement, "History");
    mMeta->DeleteProperty(kMediaManagement, "DerivedFrom");
}

void XMPDocOpsTemporal::OpenXMP(TXMPMeta* ioMeta, const char*, std::uint32_t) {
    mMeta = ioMeta;
    mChangedParts.clear();
    mHasReadTracks = false;
    mTracks.clear();
}

// Reads from this object's packet and writes to ioMeta. When A is branched to B and B to C, C
// names B in DerivedFrom but still has A as its original. InstanceID is left alone here.
void XMPDocOpsTemporal::BranchXMP(XMPDocOpsTemporal& ioDerived, TXMPMeta* ioMeta, const char*, std::uint32_t) {
    std::string document, instance, original;
    mMeta->GetProperty(kMediaManagement, "DocumentID", &document);
    mMeta->GetProperty(kMediaManagement, "InstanceID", &instance);
    if (!mMeta->GetProperty(kMediaManagement, "OriginalDocumentID", &original)) original = document;
    ioDerived.mMeta = ioMeta;
    // Removed even when the source has no ID, so that no reference to an earlier source stays
    // behind.
    ioMeta->DeleteProperty(kMediaManagement, "DerivedFrom");
    if (!document.empty()) {
        ioMeta->SetStructField(kMediaManagement, "DerivedFrom", kReference, "documentID", document);
        ioMeta->SetStructField(kMediaManagement, "DerivedFrom", kReference, "instanceID", instance);
    }
    const std::string id = MakeID("did");
    ioMeta->SetProperty(kMediaManagement, "DocumentID", id);
    // A source without any ID cannot be an original, so the branch then becomes its own.
    ioMeta->SetProperty(kMediaManagement, "OriginalDocumentID", original.empty() ? id : original);
}

void XMPDocOpsTemporal::NoteChange(const char* inPart) {
    // Parts are joined in the order of the calls, repeats included: "/a" and then "/b" give
    // "/a;/b".
    mChangedParts += (mChangedParts.empty() ? "" : ";") + std::string(inPart);
}

void XMPDocOpsTemporal::PrepareForSave(const char*, std::uint32_t) {
    // Made once, so that the properties and the history entry below carry the same instance and
    // time.
    const std::string instance = MakeID("iid"), now = GetNow();
    if (!mMeta->PropertyExists(kMediaManagement, "DocumentID")) {
        const std::string id = MakeID("did");
        mMeta->SetProperty(kMediaManagement, "DocumentID", id);
        mMeta->SetProperty(kMediaManagement, "OriginalDocumentID", id);
    }
    mMeta->SetProperty(kMediaManagement, "InstanceID", instance);
    for (const char* date : {"ModifyDate", "MetadataDate"}) mMeta->SetProperty(kBasic, date, now);
    // Only the first save sets the creation date; later ones must keep it.
    if (!mMeta->PropertyExists(kBasic, "CreateDate")) mMeta->SetProperty(kBasic, "CreateDate", now);
    mMeta->SetProperty(kBasic, "CreatorTool", mAppName);

    // With no part noted, the whole document counts as changed.
    const std::string parts = mChangedParts.empty() ? "/" : mChangedParts;
    // XMP arrays count from 1, so the number of items is also the index of the last one, and 0
    // means no history.
    int last = mMeta->CountArrayItems(kMediaManagement, "History");
    const auto getField = [&](const char* inField) {
        std::string text;
        if (last > 0)
            mMeta->GetProperty(
                kMediaManagement,
                TXMPMeta::ComposeStructFieldPath(TXMPMeta::ComposeArrayItemPath("History", last), kEvent, inField),
                &text);
        return text;
    };
    // Saves by the same application with the same parts share one entry. Three such saves in a row
    // leave a single line with the last instance and time; a save with other parts adds a second
    // line.
    const bool goesOn = last > 0 && getField("action") == "saved" && getField("softwareAgent") == mAppName &&
                        getField("changed") == parts;
    if (!goesOn) {
        // Creates the ordered array if there is none yet. Raising last afterwards makes the lines
        // below fill the new item instead of overwriting the one before.
        mMeta->AppendArrayItem(kMediaManagement, "History", kXMP_ArrayIsOrdered, nullptr, kXMP_ItemIsStruct);
        ++last;
    }
    const std::string line = TXMPMeta::ComposeArrayItemPath("History", last);
    mMeta->SetStructField(kMediaManagement, line, kEvent, "action", "saved");
    mMeta->SetStructField(kMediaManagement, line, kEvent, "instanceID", instance);
    mMeta->SetStructField(kMediaManagement, line, kEvent, "when", now);
    mMeta->SetStructField(kMediaManagement, line, kEvent, "softwareAgent", mAppName);
    mMeta->SetStructField(kMediaManagement, line, kEvent, "changed", parts);
}

}  // namespace lumtemporalxmp
