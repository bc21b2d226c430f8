#include "support/Documents.h"
#include "vtbackend/AudioSourceSequence/spectra/SpectralDataManager.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

using namespace vtb;

namespace {

class DocumentSpectrumThreads : public testing::Test {
protected:
    DocumentSpectrumThreads() { spectral::SpectralDataManager::GetInstance().Initialize(); }
    ~DocumentSpectrumThreads() override { spectral::SpectralDataManager::GetInstance().Terminate(); }

    using Image = std::vector<std::uint16_t>;

    static bool Draw(AudioSourceSequence& inDocument, double inStart, double inLength, unsigned inColumns,
                     Image& outImage) {
        outImage.assign(inColumns * 512, 7);
        return inDocument.GetSpectralData(inStart, inLength, inColumns, 0.0, 0.0, {outImage.data()});
    }
    /// As a viewer does: again whenever columns have been announced.
    Image DrawAll(AudioSourceSequence& inDocument, double inStart, double inLength, unsigned inColumns) {
        Image image;
        bool isDue = true, isComplete = false;
        const boost::signals2::scoped_connection connection =
            inDocument.ConnectSpectralDataUpdate([&](AudioSequence::Ptr, double, double) { isDue = true; });
        mStore.PumpUntil([&] {
            if (std::exchange(isDue, false)) isComplete = Draw(inDocument, inStart, inLength, inColumns, image);
            return isComplete;
        });
        return image;
    }
    static bool IsDark(const Image& inImage, std::size_t inColumn) {
        const auto column = inImage.begin() + static_cast<std::ptrdiff_t>(inColumn * 512);
        return std::all_of(column, column + 512, [](std::uint16_t inValue) { return inValue < 1000; });
    }

    test::DocumentStore mStore;
};

TEST_F(DocumentSpectrumThreads, FillsWhatIsShownAndFollowsEdits) {
    const auto document = test::MakeDocument({test::MakeNoise(400000)});
    for (const auto& [start, length, columns] : {std::tuple{0.0, 400000.0, 100u}, {100000.0, 5000.0, 50u}}) {
        EXPECT_FALSE(IsDark(DrawAll(*document, start, length, columns), columns / 2));
        Image image;
        EXPECT_TRUE(Draw(*document, start, length, columns, image));

        document->PurgeSpectralCache();
        EXPECT_FALSE(Draw(*document, start, length, columns, image));
        EXPECT_FALSE(IsDark(DrawAll(*document, start, length, columns), columns / 2));
    }
    document->AddSilence(190000, 210000, true);
    EXPECT_TRUE(IsDark(DrawAll(*document, 0.0, 400000.0, 100), 50));
}

/// Somebody looks only now and then.
TEST_F(DocumentSpectrumThreads, ShowsWhatIsThereWhateverWasEdited) {
    const auto document = test::MakeDocument({test::MakeNoise(100000)});
    std::mt19937 random;
    const auto pick = [&](std::int64_t inEnd) { return static_cast<std::int64_t>(random()) % inEnd; };
    for (unsigned i = 0; i < 200; ++i) {
        const std::int64_t duration = document->GetDuration(), start = pick(duration), count = 1 + pick(20000);
        if (i % 4 == 0 || duration < 50000)
            ASSERT_TRUE(document->AddAudio(test::MakeSelection({test::MakeNoise(count, i)}, start), false));
        else if (i % 4 == 1)
            ASSERT_TRUE(document->RemoveAudio(start, start + count, true));
        else if (i % 4 == 2)
            ASSERT_TRUE(document->AddSilence(start, start + count, pick(2) == 0));
        else
            ASSERT_TRUE(document->Trim(std::min(count, duration)));
        if (pick(4) > 0) continue;
        const auto end = static_cast<double>(document->GetDuration());
        for (const auto& [from, length, columns] : {std::tuple{0.0, end, 20u}, {end / 2, 3000.0, 30u}}) {
            const Image image = DrawAll(*document, from, length, columns);
            document->PurgeSpectralCache();
            ASSERT_TRUE(image == DrawAll(*document, from, length, columns)) << i;
        }
    }
}

TEST_F(DocumentSpectrumThreads, SeveralViewsComeToRest) {
    const auto document = test::MakeDocument({test::MakeNoise(400000)});
    struct View {
        double start, length;
        bool isComplete = false;
    };
    std::vector<View> views = {{0.0, 5000.0}, {200000.0, 5000.0}, {3000.0, 5000.0}, {0.0, 9000.0}, {0.0, 400000.0}};
    int notices = 1;
    const boost::signals2::scoped_connection connection =
        document->ConnectSpectralDataUpdate([&](AudioSequence::Ptr, double, double) { ++notices; });
    mStore.PumpUntil([&] {
        Image image;
        if (std::exchange(notices, 0) > 0)
            for (View& view : views) view.isComplete = Draw(*document, view.start, view.length, 100, image);
        return std::all_of(views.begin(), views.end(), [](const View& inView) { return inView.isComplete; });
    });
}

TEST_F(DocumentSpectrumThreads, ForgetsWhatTheLastColumnHeard) {
    constexpr std::int64_t kLength = 48 * 2048 + 10;
    const auto document = test::MakeDocument({test::MakeNoise(kLength)});
    DrawAll(*document, 0.0, 49 * 2048.0, 49);
    document->AddSilence(kLength - 1014, kLength - 614, true);  // it is computed from the last 1024 samples
    const Image before = DrawAll(*document, 0.0, 49 * 2048.0, 49);
    document->PurgeSpectralCache();
    EXPECT_TRUE(before == DrawAll(*document, 0.0, 49 * 2048.0, 49));
}

TEST_F(DocumentSpectrumThreads, IsCompleteAlsoWhenTheLayoutNamesFewerChannels) {
    const auto document = test::MakeDocument({test::MakeNoise(100000, 1), test::MakeNoise(100000, 2)});
    Image image;
    Draw(*document, 0.0, 5000.0, 50, image);  // makes the cache, for two channels
    document->SetChannelLayout({zodedezezuriz::kAudioChannelLabel_Center});
    EXPECT_FALSE(IsDark(DrawAll(*document, 0.0, 5000.0, 50), 20));
    EXPECT_FALSE(IsDark(DrawAll(*document, 0.0, 100000.0, 40), 20));
}

TEST_F(DocumentSpectrumThreads, ShowsNoChannelThatWasTakenOut) {
    const auto document = test::MakeDocument({test::MakeNoise(100000), test::Samples(100000)});
    document->SetChannelLayout({zodedezezuriz::kAudioChannelLabel_Center});  // the first one is shown
    EXPECT_FALSE(IsDark(DrawAll(*document, 0.0, 100000.0, 40), 20));
    document->RemoveAudioSourceChannel(0);
    EXPECT_TRUE(IsDark(DrawAll(*document, 0.0, 100000.0, 40), 20));
}

/// Whoever plays the samples faster hears other frequencies, and selects these.
TEST_F(DocumentSpectrumThreads, SelectsWhatIsHeardAtTheDocumentsRate) {
    constexpr std::int64_t kLength = 100000;
    test::Samples tone;
    for (int i = 0; i < kLength; ++i) tone.push_back(static_cast<float>(std::sin(2 * M_PI * 2000.0 / 96000.0 * i)));
    for (const bool isSelectedBefore : {false, true}) {
        const auto document = test::MakeDocument({tone});
        if (isSelectedBefore) document->SetSpecEditRange(0, kLength, 1600.0, 2400.0);
        document->SetSampleRate(96000);
        if (!isSelectedBefore) document->SetSpecEditRange(0, kLength, 1600.0, 2400.0);
        test::Samples selected(1000);
        float* const buffers[] = {selected.data()};
        EXPECT_TRUE(document->GetSpectralAudioData(50000, 1000, 1, buffers, nullptr));
        EXPECT_GT(*std::max_element(selected.begin(), selected.end()), 0.9f);
    }
}

TEST_F(DocumentSpectrumThreads, RefusesViewsOfNothing) {
    const auto document = test::MakeDocument({test::MakeNoise(10000)});
    Image image;
    EXPECT_FALSE(Draw(*document, 0.0, 0.0, 10, image));
    EXPECT_FALSE(Draw(*document, -100.0, 50.0, 10, image));
    EXPECT_FALSE(Draw(*document, 0.0, 100.0, 0, image));
    EXPECT_FALSE(document->GetSpectralData(0.0, 100.0, 10, 0.0, 0.0, {}));
}

TEST_F(DocumentSpectrumThreads, KeepsItsAttributes) {
    const auto document = test::MakeDocument({test::MakeNoise(1000)});
    unsigned size = 0;
    spectral::FFTWindowType window{};
    double value = 0.0;
    document->SetSpectralAttributes(512, spectral::kFFTWindowType_BlackmanHarris, 9.0);  // nothing but the value is new
    document->GetSpectralAttributes(&size, nullptr, &value);
    EXPECT_EQ(size, 512u);
    EXPECT_EQ(value, 1.0);
    document->SetSpectralAttributes(1024, spectral::kFFTWindowType_Hann, 2.0);
    document->GetSpectralAttributes(&size, &window, &value);
    EXPECT_EQ(size, 1024u);
    EXPECT_EQ(window, spectral::kFFTWindowType_Hann);
    EXPECT_EQ(value, 2.0);
}

TEST_F(DocumentSpectrumThreads, SelectsInAllChannels) {
    const auto document = test::MakeDocument({test::MakeNoise(1000, 1), test::MakeNoise(1000, 2)});
    int changes = 0;
    document->ConnectSpecEditRangeChanged([&] { ++changes; });
    EXPECT_FALSE(document->HasValidSpectralSelection());
    document->SetSpecEditRange(100, 200, 500.0, 1000.0);
    EXPECT_TRUE(document->HasValidSpectralSelection());
    EXPECT_EQ(document->GetSpectralMuteComponent()->GetSelectionStart(), 100);
    EXPECT_EQ(document->GetSpectralMuteComponent()->GetSelectionEnd(), 300);
    document->ClearSpecEditRange();
    document->ClearSpecEditRange();
    EXPECT_FALSE(document->HasValidSpectralSelection());
    EXPECT_EQ(document->GetSpectralMuteComponent()->GetSelectionEnd(), 0);
    EXPECT_EQ(changes, 2);
}

}  // namespace
