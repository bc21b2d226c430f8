/// Metadata packets: read, asked for everything that the engine wants to know, changed and written.
#include "fuzz/Fuzzer.h"
#include "support/MainLoop.h"
#include "vtbackend/metadata/CreatorAtom.h"
#include "vtbackend/metadata/XmpMetadata.h"

namespace {

// Declares the prefixes that the samples use. A property with an undeclared prefix would have the
// whole packet refused, and its odd values would never be looked at.
std::string Wrap(const std::string& inProperties) {
    return "<x:xmpmeta xmlns:x='adobe:ns:meta/'><rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#' "
           "xmlns:xmpMM='http://ns.adobe.com/xap/1.0/mm/' xmlns:dc='http://purl.org/dc/elements/1.1/' "
           "xmlns:xmpDM='http://ns.adobe.com/xmp/1.0/DynamicMedia/'><rdf:Description rdf:about=''>" +
           inProperties + "</rdf:Description></rdf:RDF></x:xmpmeta>";
}

}  // namespace

std::vector<std::string> fuzz::MakeSamples() {
    // Static, so that it is there before the first change and still there for each Read that
    // follows; the main function calls MakeSamples first.
    static test::MainLoop sLoop;  // hears of changes
    const vtb::XmpMetadata::Ptr metadata = new vtb::XmpMetadata;
    metadata->SetAudioTitle(u"Song");
    metadata->SetMarkers({new vtb::Marker(u"a", vtb::kMarkerType_Cue, 1000, 10, u"b"),
                          new vtb::Marker(u"c", vtb::kMarkerType_Subclip, 5, 10, u"")},
                         48000);
    metadata->SetiXMLTrackList({{0, 1, u"left", u"M"}});
    metadata->EmbedProjectPath(u"/a/b.sesx");
    metadata->ApplyChangesForSave("audio/wav");
    vtb::XmpMetadata::ByteString packet;
    metadata->GetPayload(packet);
    // After a good packet come two of the wrong form: plain text where XMP has lists, and a start
    // time of 2^63 - 1. That is the largest signed 64-bit number, so any scaling up to a higher
    // rate leaves the range.
    return {{packet.begin(), packet.end()},
            Wrap("<xmpMM:History>a text</xmpMM:History><xmpMM:Pantry>another</xmpMM:Pantry>"),
            Wrap("<xmpDM:Tracks><rdf:Bag><rdf:li rdf:parseType='Resource'><xmpDM:frameRate>f1</xmpDM:frameRate>"
                 "<xmpDM:markers><rdf:Seq><rdf:li rdf:parseType='Resource'>"
                 "<xmpDM:startTime>9223372036854775807</xmpDM:startTime></rdf:li></rdf:Seq></xmpDM:markers>"
                 "</rdf:li></rdf:Bag></xmpDM:Tracks>")};
}

void fuzz::Read(const std::string& inInput, const std::u16string&) {
    const vtb::XmpMetadata::Ptr metadata = new vtb::XmpMetadata;
    // A packet that cannot be parsed ends here; the calls below need one that was taken in.
    if (!metadata->Initialize(inInput)) return;
    CreatorAtom(nullptr, nullptr, 0, 0).Read(metadata->GetXMPMetaRef());
    vidavad::UTF16String text;
    metadata->GetAudioTitle(text);
    metadata->GetCreationDate(text);
    metadata->GetEmbeddedProjectPath();
    std::vector<vtb::iXMLTrack> tracks;
    metadata->GetiXMLTrackList(tracks);
    // The second rate is tiny and does not divide the first, so converted times have to be
    // rounded. Each round writes its markers back, and the second therefore reads what the first
    // has stored.
    for (const std::int32_t rate : {48000, 11}) {
        std::vector<vtb::Marker::Ptr> markers;
        metadata->GetPrimaryMarkers(markers, rate);
        metadata->GetSecondaryMarkers(markers, rate);
        metadata->SetMarkers(markers, rate);
    }
    metadata->SetAudioTitle(u"other");
    metadata->EmbedProjectPath(u"/c.sesx");
    // Both ways of saving run on the changed packet before it is turned into bytes, so damaged
    // properties that were only carried along are met here too.
    metadata->ApplyChangesForSave("audio/wav");
    metadata->ApplyChangesForSaveAs("audio/wav");
    vtb::XmpMetadata::ByteString packet;
    metadata->GetPayload(packet);
}
