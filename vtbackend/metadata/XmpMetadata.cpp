/*
 * Runs the life of a packet in memory: starting and ending the XMP library, parsing, serializing,
 * copying, marking changes and telling listeners. State sits in a shared Impl, so a copied object
 * works on the same packet, while a clone gets its own by serializing the source and parsing the
 * result. Changes of the packet are told through SendMetadataChanged and those of the image
 * through SendAlbumArtChanged, which bring the call to the main thread. The path helpers at the
 * top translate names into lummetadata paths for the property accessors.
 */
#include "vtbackend/metadata/XmpMetadata.h"

#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/lumtemporalxmp/Temporal.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/metadata/XmpMetadataImpl.h"

#include <algorithm>
#include <exception>

namespace vtb {

namespace {

// True only after both parts of the library have started; XmpSystemTerminate does nothing without
// it.
bool sIsSystemReady = false;

// An unknown name gives a default definition instead of an error. The result is a copy and doesn't
// depend on the life of the list.
template <class Definitions>
lummetadata::PropertyDefinition FindDefinition(const Definitions& inDefinitions, const char* inName) {
    const auto found = std::find_if(inDefinitions.begin(), inDefinitions.end(),
                                    [&](const auto& inDefinition) { return inDefinition.name == inName; });
    return found == inDefinitions.end() ? lummetadata::PropertyDefinition() : *found;
}

}  // namespace

lummetadata::Path CreatePathFromPropertyName(const std::string& inNamespace, const char* inProperty) {
    const auto schema = lummetadata::NamespaceDefinition(inNamespace);
    return lummetadata::CreatePathFromSchemaProperty(*schema, FindDefinition(schema->properties, inProperty));
}

// The numbers are those of XmpMetadata::Schema, such as 26 for kIXML.
lummetadata::Path CreatePathFromPropertyName(int inSchema, const char* inProperty) {
    return CreatePathFromPropertyName(lummetadata::StandardSchemaNamespace(inSchema), inProperty);
}

// The fields are looked up by the type that the path carries, so inStructure must be the path of a
// structure, such as an item of the track list.
lummetadata::Path CreatePathFromFieldName(const lummetadata::Path& inStructure, const char* inField) {
    const auto structure = lummetadata::TypeIdDefinition(inStructure.typeID);
    return lummetadata::CreatePathFromStructureField(inStructure, FindDefinition(structure->fields, inField));
}

void TraceXMP(const std::string& inText) {
    static vidavad::debug::TraceSite trace("VtLog.XMP", 5);
    if (trace.Enabled()) trace.Write(inText);
}

// Nothing thrown by inFunction gets out; false stands for it. What the function did before it
// threw is not undone.
bool TraceXMPErrors(const std::string& inText, const std::function<void()>& inFunction) {
    try {
        inFunction();
        return true;
    } catch (const std::exception& error) {
        TraceXMP(inText + " " + error.what());
    } catch (...) {
        TraceXMP(inText);
    }
    return false;
}

void XmpMetadata::XmpSystemInitialize() {
    try {
        const std::string folder = lummetadata::XMPFilesPluginsDirectory();
        static vidavad::debug::TraceSite trace("XMPMetadata", 6);
        if (trace.Enabled()) trace.Write("Plugins Path: " + folder);
        // The files part starts only if the metadata part did. An exception from either ends below
        // with the flag false.
        sIsSystemReady = TXMPMeta::Initialize() && TXMPFiles::Initialize(folder);
    } catch (...) {
        sIsSystemReady = false;
    }
}

void XmpMetadata::XmpSystemTerminate() {
    if (!sIsSystemReady) return;
    // In the reverse order of the start. Clearing the flag afterwards makes a second call
    // harmless.
    TXMPFiles::Terminate();
    TXMPMeta::Terminate();
    sIsSystemReady = false;
}

// The packet

bool XmpMetadata::Impl::Parse(const char* inBytes, std::size_t inCount) {
    // No bytes means an empty document. The mark isNewDocument lets SetReadyForUse give it an
    // identity later.
    if (inCount == 0) {
        Clear();
        isNewDocument = true;
    } else {
        estimatedSize = static_cast<std::int64_t>(inCount);
        // A packet that can't be parsed ends here, before the signal, so listeners hear nothing of
        // it.
        if (!TraceXMPErrors("Error parsing XMP buffer:", [&] { meta.Parse(inBytes, inCount); })) return false;
    }
    SendMetadataChanged();
    return true;
}

// Resets the packet and its size only; flags and images stay.
void XmpMetadata::Impl::Clear() {
    meta = TXMPMeta();
    estimatedSize = kSizeOfEmpty;
}

void XmpMetadata::Impl::SendMetadataChanged() const {
    // On the main thread the listeners have run when this returns; from a worker they run later.
    // The lambda captures the pointer to the signal and not this, so the late call doesn't touch
    // the Impl.
    if (vidavad::threads::CurrentThreadIsMainThread()) {
        (*metadataChanged)();
    } else {
        vidavad::threads::AsyncCallFromMainThread([signal = metadataChanged] { (*signal)(); });
    }
}

void XmpMetadata::Impl::SendAlbumArtChanged() {
    // The call may come after the last owner has gone. The weak pointer then yields nothing and
    // the signal is dropped.
    ThreadUtils::CallFunctionOnUIThread([weak = weak_from_this()] {
        if (const auto self = weak.lock()) self->albumArtChanged();
    });
}

XmpMetadata::XmpMetadata() : mImpl(std::make_shared<Impl>()) {}

// The base classes are constructed anew, so the copy starts with its own reference count; only the
// Impl is shared.
XmpMetadata::XmpMetadata(const XmpMetadata& inOther)
    : vidavad::utility::RefCountedInterface(), RefCountedObject(), mImpl(inOther.mImpl) {}

XmpMetadata::~XmpMetadata() = default;

XmpMetadata::Ptr XmpMetadata::Clone() const {
    const Ptr clone = new XmpMetadata;
    clone->InitializeFromExisting(*this);
    return clone;
}

void XmpMetadata::InitializeFromExisting(const XmpMetadata& inSource) {
    const Impl& source = *inSource.mImpl;
    const std::string packet = source.meta.Serialize();
    // Has to come before the assignments below, because Parse itself sets estimatedSize to the
    // length of the serialized text, and isNewDocument when that is empty.
    mImpl->Parse(packet.data(), packet.size());
    mImpl->isReadOnly = source.isReadOnly;
    mImpl->hasMetadataChanged = source.hasMetadataChanged;
    mImpl->hasContentChanged = source.hasContentChanged;
    mImpl->isNewDocument = source.isNewDocument;
    mImpl->estimatedSize = source.estimatedSize;
    // Parse has already signalled, but with the old flags; this one comes when they are in place.
    mImpl->SendMetadataChanged();
    // Copies share one Impl, and then source and target are the same list.
    if (mImpl != inSource.mImpl) mImpl->albumArts = source.albumArts;
    mImpl->isAlbumArtSet = source.isAlbumArtSet;
}

bool XmpMetadata::Initialize(const std::string& inPacket) {
    return mImpl->Parse(inPacket.data(), inPacket.size());
}

bool XmpMetadata::Initialize(const ByteString& inPacket) {
    return mImpl->Parse(reinterpret_cast<const char*>(inPacket.data()), inPacket.size());
}

void XmpMetadata::GetPayload(ByteString& outPacket) const {
    const std::string packet = mImpl->meta.Serialize();
    outPacket.assign(packet.begin(), packet.end());
}

std::int64_t XmpMetadata::GetEstimatedSize() const {
    return mImpl->estimatedSize;
}

// Clear puts another meta object in place, so ask again afterwards instead of keeping the pointer.
__XMPMeta__* XmpMetadata::GetXMPMetaRef() const {
    return mImpl->meta.GetRef();
}

bool XmpMetadata::IsReadOnly() const {
    return mImpl->isReadOnly;
}

void XmpMetadata::SetReadOnly(bool inIsReadOnly) {
    mImpl->isReadOnly = inIsReadOnly;
}

// An assignment, not a comparison: the result is always true.
bool XmpMetadata::MarkContentChanged() {
    return mImpl->hasContentChanged = true;
}

bool XmpMetadata::MarkMetadataChanged() {
    return mImpl->hasMetadataChanged = true;
}

void XmpMetadata::SetReadyForUse() {
    // Only a document marked as new gets an identity. The mark is cleared below, so a second call
    // keeps the one it has.
    if (mImpl->isNewDocument) lumtemporalxmp::XMPDocOpsTemporal().NewXMP(&mImpl->meta, "", 0);
    mImpl->isNewDocument = false;
}

boost::signals2::connection XmpMetadata::ConnectXmpMetadataChanged(const Signal::slot_type& inSlot) {
    return mImpl->metadataChanged->connect(inSlot);
}

// The signal belongs to the shared Impl, so a slot also hears of changes made through a copy of
// this object.
boost::signals2::connection XmpMetadata::ConnectAlbumArtChanged(const Signal::slot_type& inSlot) {
    return mImpl->albumArtChanged.connect(inSlot);
}

}  // namespace vtb
