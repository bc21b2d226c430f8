/// The script class "SampleConverter": measures the engine's inner conversion loops.
#pragma once

#include "vtbackend/layers/lumscripting/ScriptObject.h"

namespace vts::dom {

/// Every method runs a loop so many times over the same buffers, filled from the file "BaseFile.wav" that the library
/// brings along, and gives the seconds that this took, to the millisecond. Without the file it measures over zeros.
/// Arguments that make no sense are parameter errors.
class SampleConverterTestObject : public lumscripting::ScriptObject {
public:
    SampleConverterTestObject() : ScriptObject(GetClassname()) {}

    static const char* GetClassname() { return "SampleConverter"; }
    static const char* GetDescription() { return "CLASS DESCRIPTION HERE"; }
    static void DefineObject();

private:
    double TestDeInterleave8Bit(int inSourceChannels, int inDestinationChannels, int inBufferSize, int inNumBuffers,
                                int inSingleChannelIndex);
    double TestDeInterleave16Bit(int inSourceChannels, int inDestinationChannels, int inBufferSize, int inNumBuffers,
                                 int inSingleChannelIndex);
    double TestDeInterleave24Bit(int inSourceChannels, int inDestinationChannels, int inBufferSize, int inNumBuffers,
                                 int inSingleChannelIndex);
    double TestDeInterleave32BitFloat(int inSourceChannels, int inDestinationChannels, int inBufferSize,
                                      int inNumBuffers, int inSingleChannelIndex);
    double TestSampleConverter_FromNormalizedFloat(int inBufferSize, int inLoops, int inConvertMethod);
};

}  // namespace vts::dom
