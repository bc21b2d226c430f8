#pragma once

#include "vtbackend/layers/xmp/XmpError.h"

#include <cstddef>
#include <cstdint>
#include <string>

struct __XMPMeta__;  // a packet, counted by the objects that refer to it

enum XMPOptions : std::uint32_t {
    kXMP_NoOptions = 0,
    kXMP_AllProperties = 1,
    kXMP_ItemIsStruct = 0x100,
    kXMP_ArrayIsOrdered = 0x400
};

/// The metadata packet of a file. Copies share it; one thread at a time uses it. Every failure is an XMP_Error, and
/// leaves the packet as it was.
///
/// A property is addressed by its namespace and a path, which begins with its name and goes on as the two Compose
/// functions write it.
class TXMPMeta {
public:
    static bool Initialize() { return true; }
    static void Terminate() {}

    TXMPMeta();  // an empty packet
    explicit TXMPMeta(__XMPMeta__* inPacket);
    TXMPMeta(const TXMPMeta& inOther);
    TXMPMeta& operator=(const TXMPMeta& inOther);
    ~TXMPMeta();
    __XMPMeta__* GetRef() const { return mRef; }

    /// In bytes; longer ones are refused. In memory the properties may take forty times as much.
    static constexpr std::size_t kLongestPacket = 32 << 20;
    void Parse(const char* inBytes, std::size_t inCount);
    std::string Serialize() const;  // one line; empty for an empty packet
    /// At least so many bytes long, with room that other programs may fill; also for an empty packet.
    std::string Serialize(std::size_t inSize) const;
    void RemoveProperties(std::uint32_t inOptions);

    // False when there is no such property. Structures and arrays have the empty text as their value.
    bool GetProperty(const char* inNamespace, const std::string& inPath, std::string* outValue) const;
    bool GetIntegerProperty(const char* inNamespace, const std::string& inPath, std::int64_t& outValue) const;
    bool PropertyExists(const char* inNamespace, const std::string& inPath) const;
    bool IsArray(const char* inNamespace, const std::string& inPath) const;
    int CountArrayItems(const char* inNamespace, const std::string& inPath) const;

    // Make what the path needs, also in place of something of another kind, but of arrays only the item behind the
    // last.
    void SetProperty(const char* inNamespace, const std::string& inPath, const std::string& inValue);
    void DeleteProperty(const char* inNamespace, const std::string& inPath);
    void AppendArrayItem(const char* inNamespace, const std::string& inArray, std::uint32_t inArrayOptions,
                         const char* inValue, std::uint32_t inItemOptions);
    void InsertArrayItem(const char* inNamespace, const std::string& inArray, std::uint32_t inArrayOptions,
                         int inPosition);  // behind so many items
    void SetStructField(const char* inNamespace, const std::string& inStruct, const char* inFieldNamespace,
                        const char* inField, const std::string& inValue);
    /// The entry of a text in several languages that is for everybody. Others stay.
    bool GetDefaultText(const char* inNamespace, const std::string& inPath, std::string& outValue) const;
    void SetDefaultText(const char* inNamespace, const std::string& inPath, const std::string& inValue);

    static std::string ComposeArrayItemPath(const std::string& inArray, int inIndex);  // from 1
    static std::string ComposeStructFieldPath(const std::string& inStruct, const char* inFieldNamespace,
                                              const char* inField);

private:
    __XMPMeta__* mRef;
};
