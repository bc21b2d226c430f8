/// The script class "AudioFileFormat": a file format that a plug-in exports.
#pragma once

#include "vtbackend/FerroHost/FerroInfo.h"
#include "vtbackend/layers/lumscripting/ScriptObject.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <vector>

namespace vts::dom {

/// Scripts name a format by the class's constants, one for each format of the plug-ins that were there when the first
/// script engine started.
class IOFormatObject : public lumscripting::ScriptObject {
public:
    explicit IOFormatObject(bool = true) : ScriptObject(GetClassname()) {}

    /// From a format's identifier; false and no change when there is none such.
    bool Construct(const vidavad::UTF16String& inIdentifier);
    /// The plug-in's first export format; nothing without one.
    void Initialize(const vidavad::utility::Guid& inPluginID);
    void Initialize(const vidavad::utility::Guid& inPluginID, const vtb::FerroExtensions& inFileType);

    const std::vector<vidavad::UTF16String>& GetExtensions() const { return mExtensions; }
    const vidavad::UTF16String& GetFormatID() const { return mFileType.formatID; }
    const vtb::FerroHandlerID& GetHandlerID() const { return mHandlerID; }
    const vidavad::utility::Guid& GetPluginID() const { return mPluginID; }

    /// Titles don't count.
    bool IsEqual(const boost::intrusive_ptr<lumscripting::ScriptObject>& inOther) const override;

    static const char* GetClassname() { return "AudioFileFormat"; }
    static const char* GetDescription() { return "Describes an audio file format"; }
    static void DefineObject();

private:
    const vidavad::UTF16String& GetTitle() const { return mFileType.title; }
    const vidavad::UTF16String& GetUID() const { return mIdentifier; }

    vidavad::utility::Guid mPluginID;
    std::vector<vidavad::UTF16String> mExtensions;
    vtb::FerroExtensions mFileType;
    vtb::FerroHandlerID mHandlerID;
    vidavad::UTF16String mIdentifier;
};

}  // namespace vts::dom
