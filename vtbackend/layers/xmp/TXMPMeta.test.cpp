/*
 * Checks TXMPMeta with packets in several forms, after changes and with damage. The tests parse
 * RDF text, let TellAll turn the nodes into sorted strings and compare those, so prefixes and the
 * order of properties don't matter but values do. What was changed is serialized and parsed again
 * before it is compared, because a copy of a TXMPMeta would share the packet and agree in any
 * case.
 */
#include "vtbackend/layers/xmp/TXMPMeta.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/xmp/MetaRef.h"
#include "vtbackend/layers/xmp/Namespaces.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>

namespace {

using xmp::ns::kDublinCore;
constexpr const char* kOther = "urn:somebody:else";

/// A node and all inside it; equal for packets that say the same, whatever form they have.
std::string Tell(const xmp::Node& inNode) {
    // The kind is needed to tell an empty text from a structure or array, whose value is empty
    // too.
    std::string text = inNode.nameSpace + " " + inNode.name + std::to_string(inNode.kind) + "=" + inNode.value;
    for (const xmp::Node& qualifier : inNode.qualifiers) text += "?" + Tell(qualifier);
    for (const xmp::Node& child : inNode.children) text += "(" + Tell(child) + ")";
    return text;
}

std::vector<std::string> TellAll(const TXMPMeta& inMeta) {
    std::vector<std::string> statements;
    for (const xmp::Node& node : inMeta.GetRef()->packet.properties) statements.push_back(Tell(node));
    // Forms may list the properties in different order. Items and fields inside a node aren't
    // sorted and have to agree in order too.
    std::sort(statements.begin(), statements.end());
    return statements;
}

// Binds the prefixes rdf, dc and o, so the descriptions can use them undeclared.
std::string InRDF(const std::string& inDescriptions) {
    return "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#' xmlns:dc='" + std::string(kDublinCore) +
           "' xmlns:o='" + kOther + "'>" + inDescriptions + "</rdf:RDF>";
}

std::string ToUTF16(const std::string& inText, bool inIsLittle) {
    // The mark in front tells the byte order, also where no XML declaration names the encoding.
    std::string bytes = inIsLittle ? "\xFF\xFE" : "\xFE\xFF";
    for (const char16_t unit : vidavad::utility::UTF8to16(inText)) {
        // For "A", unit 0x0041, little gives the bytes 41 00 and big gives 00 41.
        const char low = static_cast<char>(unit & 0xFF), high = static_cast<char>(unit >> 8);
        bytes += inIsLittle ? low : high;
        bytes += inIsLittle ? high : low;
    }
    return bytes;
}

TXMPMeta Parse(const std::string& inBytes) {
    TXMPMeta meta;
    meta.Parse(inBytes.data(), inBytes.size());
    return meta;
}

// Two languages, an escaped ampersand and a character outside ASCII, so that a form in which one
// of them gets lost is noticed.
const std::string kTitle =
    "<dc:title><rdf:Alt><rdf:li xml:lang='x-default'>Sun &amp; \xE2\x98\x80</rdf:li>"
    "<rdf:li xml:lang='de'>Sonne</rdf:li></rdf:Alt></dc:title>";

}  // namespace

TEST(TXMPMeta, EveryFormOfAPacketSaysTheSameAndKeepsItThroughAChange) {
    const std::string elements =
        InRDF("<rdf:Description rdf:about='uuid:1'>" + kTitle +
              "<dc:format>audio/wav</dc:format><o:deep rdf:parseType='Resource'><o:a>1</o:a><o:b> two </o:b></o:deep>"
              "<o:link rdf:resource='http://x.y/?a&amp;b'/>"
              "<o:q rdf:parseType='Resource'><rdf:value>said</rdf:value><o:by>me</o:by></o:q></rdf:Description>");
    // The second spreads the properties over two descriptions of one subject and writes some as
    // attributes. The third adds a wrapper, a comment, CDATA and another prefix for the same
    // namespace. The last two are UTF-16, little-endian with a declaration and big-endian without
    // one.
    const std::string forms[] = {
        elements,
        InRDF("<rdf:Description about='uuid:1' dc:format='audio/wav'><o:deep o:a='1' o:b=' two '/></rdf:Description>"
              "<rdf:Description rdf:about='uuid:1'>" +
              kTitle +
              "<o:link rdf:resource='http://x.y/?a&amp;b'></o:link>"
              "<o:q><rdf:Description rdf:value='said' o:by='me'/></o:q></rdf:Description>"),
        "<?xml version='1.0'?><x:xmpmeta xmlns:x='adobe:ns:meta/'><!-- made by hand -->" +
            InRDF("<rdf:Description rdf:about='uuid:1' xmlns:other='urn:somebody:else'>" + kTitle +
                  "<dc:format><![CDATA[audio/wav]]></dc:format>"
                  "<other:deep><rdf:Description><other:a>1</other:a><other:b> two </other:b></rdf:Description>"
                  "</other:deep><other:link rdf:resource='http://x.y/?a&amp;b'/>"
                  "<other:q rdf:value='said' other:by='me'/></rdf:Description>") +
            "</x:xmpmeta>",
        ToUTF16("<?xml version='1.0' encoding='UTF-16'?>" + elements, true),
        ToUTF16(elements, false),
    };
    const auto expected = TellAll(Parse(elements));
    // These are title, format, deep, link and q. Without the count, a parser that finds nothing
    // would make all forms agree.
    ASSERT_EQ(expected.size(), 5u);
    for (const std::string& form : forms) {
        SCOPED_TRACE(form);
        TXMPMeta meta = Parse(form);
        EXPECT_EQ(TellAll(meta), expected);
        // Has characters that need escaping; a newline put raw into an attribute would be read
        // back as a space.
        meta.SetProperty(kOther, "added", "<\"new\">\n");
        const std::string packet = meta.Serialize(9000);
        EXPECT_EQ(packet.size(), 9000u);
        TXMPMeta again = Parse(packet);
        std::string added;
        EXPECT_TRUE(again.GetProperty(kOther, "added", &added));
        EXPECT_EQ(added, "<\"new\">\n");
        // TellAll leaves out the about text, so it is checked by itself.
        EXPECT_EQ(again.GetRef()->packet.about, "uuid:1");
        // With the added property gone the first state must be back, which shows that the change
        // touched nothing else.
        again.DeleteProperty(kOther, "added");
        EXPECT_EQ(TellAll(again), expected);
    }
}

TEST(TXMPMeta, TextsOfOtherLanguagesStayWhenTheCommonOneChanges) {
    TXMPMeta meta = Parse(InRDF("<rdf:Description rdf:about=''>" + kTitle + "</rdf:Description>"));
    meta.SetDefaultText(kDublinCore, "title", "Moon");
    const TXMPMeta again = Parse(meta.Serialize());
    std::string text;
    EXPECT_TRUE(again.GetDefaultText(kDublinCore, "title", text));
    EXPECT_EQ(text, "Moon");
    // It would be 3 if the new title had been put beside the old default entry instead of
    // replacing its text.
    EXPECT_EQ(again.CountArrayItems(kDublinCore, "title"), 2);
    EXPECT_NE(again.Serialize().find("Sonne"), std::string::npos);
}

TEST(TXMPMeta, DamagedPacketsAreRefusedAndLeaveTheOldOne) {
    const std::string whole = InRDF("<rdf:Description rdf:about='' dc:format='audio/wav'>" + kTitle +
                                    "<o:deep rdf:parseType='Resource'><o:a>1</o:a></o:deep></rdf:Description>");
    // The seed is fixed, so a failure comes back with the same bytes in the next run.
    std::mt19937 random(7);
    TXMPMeta kept;
    kept.SetProperty(kOther, "old", "1");
    // Damaged bytes may still make a packet, so both outcomes are allowed: one that is taken must
    // survive being written, and one that is refused must leave kept alone.
    const auto read = [&](const std::string& inBytes) {
        const auto before = TellAll(kept);
        try {
            kept.Parse(inBytes.data(), inBytes.size());
            const TXMPMeta written = Parse(kept.Serialize());  // what was taken can be written, and then stays
            EXPECT_EQ(written.GetRef()->packet.properties.size(), kept.GetRef()->packet.properties.size());
            EXPECT_EQ(TellAll(Parse(written.Serialize())), TellAll(written));
            // A new object, so the next input again meets just the one property "old".
            kept = TXMPMeta();
            kept.SetProperty(kOther, "old", "1");
        } catch (const XMP_Error&) {
            // An error from writing or rereading also ends here, but by then kept holds the new
            // packet, and the comparison shows it.
            EXPECT_EQ(TellAll(kept), before);
        }
    };
    // Cuts the packet at each length, from no bytes to all but the last.
    for (std::size_t length = 0; length < whole.size(); ++length) read(whole.substr(0, length));
    for (int i = 0; i < 3000; ++i) {
        std::string damaged = whole;
        for (int count = 1 + int(random() % 3); count > 0; --count)
            damaged[random() % damaged.size()] = static_cast<char>(random());
        read(damaged);
    }
    std::string deep;
    for (int i = 0; i < 100'000; ++i) deep += "<o:a rdf:parseType='Resource'>";
    EXPECT_THROW(Parse(InRDF("<rdf:Description>" + deep)), XMP_Error);
    // Now every element is closed. With about 3.6 million bytes the packet is far below
    // kLongestPacket, which is 33,554,432, so its length is no reason to refuse it, but its depth
    // is.
    for (int i = 0; i < 100'000; ++i) deep += "</o:a>";
    EXPECT_THROW(Parse(InRDF("<rdf:Description>" + deep + "</rdf:Description>")), XMP_Error);
}
