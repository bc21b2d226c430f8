#pragma once

#include "vtbackend/IO/CD/CDSequence.h"
#include "vtbackend/IO/CD/WritableCDDevice.h"
#include "vtbackend/queues/AsyncOperation.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <vector>

namespace vtb {

/// Burns the layout of a disc, with its documents as they are when the burn begins. It fails unless the burner has
/// taken and written all of it.
///
/// While the burner writes, it asks for audio and reports progress on threads of its own, one call at a time.
class BurnToCDOperation : public AsyncOperation {
public:
    /// The burner belongs to the operation from the burn's beginning to its end.
    BurnToCDOperation(boost::intrusive_ptr<WritableCDDevice> inBurner, boost::intrusive_ptr<CDSequence> inLayout);

    const vidavad::UTF16String& GetSuccessMessage() const { return mSuccessMessage; }  // for tests and verified burns

    void LeaveBehind() override {}  ///< a drive may take minutes to close a disc, and nobody else can use it meanwhile

protected:
    void TakeSnapshot() override;
    void ReleaseSnapshot() override;
    void Process() override;

    // Called by the burner. True makes it stop.
    bool OnBurnProgress(BurnStage inStage, std::uint32_t inPercent, std::uint32_t, std::uint32_t, std::uint32_t);
    bool OnCDAudioData(void* inTrack, std::int64_t inPosition, std::uint8_t* outBytes, int inSize, int* outDelivered);
    void ValidateBufferSizes(std::int32_t inFrames);

private:
    void InstallCallbacks();
    bool Burn();
    void DescribeTrack(const CDTrack& inTrack);
    void DumpError() const;

    const boost::intrusive_ptr<WritableCDDevice> mBurner;
    boost::intrusive_ptr<CDSequence> mLayout;
    std::vector<std::int16_t> mLeft, mRight, mInterleaved;
    std::atomic<BurnStage> mStage{kBurnStage_Other};
    vidavad::UTF16String mSuccessMessage;
};

}  // namespace vtb
