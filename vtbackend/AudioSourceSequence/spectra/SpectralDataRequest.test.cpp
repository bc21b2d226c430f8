/*
 * Checks which spectrogram columns a document shows, and when its views hear of them, while sound
 * is edited, scrolled, unreadable or cut off by a stop of the worker. A View draws what the
 * document has, and each spectral notice makes it draw the same area again, so a test calls Show
 * and then pumps the main thread until the picture is complete. Tones serve as input where a test
 * must know the row to expect, noise where two pictures are compared or notices counted. The first
 * test runs requests directly on its own cache; the others go through the manager that the fixture
 * starts and stops.
 */
#include "vtbackend/AudioSourceSequence/spectra/SpectralDataRequest.h"

#include "support/Documents.h"
#include "support/ManualClock.h"
#include "vtbackend/AudioSourceSequence/spectra/SpectralDataManager.h"
#include "vtbackend/layers/vidavad/Debug.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numbers>
#include <random>
#include <utility>
#include <vector>

using namespace vtb;
using namespace vtb::spectral;
using Document = AudioSourceSequence::Ptr;

namespace {

// Samples per second. The expected rows are frequency * 2 * values / rate, so the documents must
// run at this rate too: 1500 Hz with 512 values gives 1500 * 1024 / 48000 = row 32.
constexpr double kRate = 48000.0;

// At 1500 Hz a period is exactly 32 samples, at 9000 Hz it is 5 1/3.
test::Samples MakeTone(double inFrequency, std::int64_t inCount) {
    test::Samples samples(static_cast<std::size_t>(inCount));
    for (std::size_t i = 0; i < samples.size(); ++i)
        samples[i] =
            static_cast<float>(0.1 * std::sin(2.0 * std::numbers::pi * inFrequency * static_cast<double>(i) / kRate));
    return samples;
}

/// Gives one tone to the first reader and, because somebody edits it right then, another to all who come later.
class EditedSource : public AudioSource {
public:
    EditedSource(std::int64_t inLength, const boost::function<void()>& inOnEdit)
        : AudioSource(nullptr, 0),
          mBefore(MakeTone(1500.0, inLength)),
          mAfter(MakeTone(9000.0, inLength)),
          mOnEdit(inOnEdit) {}

    std::int64_t GetSampleCount() const override { return std::ssize(mBefore); }
    zodedezezuriz::AudioSampleType GetSampleType() const override { return zodedezezuriz::kAudioSampleType_Float32; }
    std::uint64_t GetNumAvailableChannels() const override { return 1; }
    bool GetAudioData(std::int64_t inStart, std::int64_t inCount, float* outSamples) const override {
        std::copy_n((mIsEdited ? mAfter : mBefore).begin() + inStart, inCount, outSamples);
        // The edit comes after the copy, so the reader already holds the old tone when the
        // callback runs. The exchange sets the flag before the callback and lets it run a single
        // time, however often the source is read.
        if (!std::exchange(mIsEdited, true)) mOnEdit();
        return true;
    }

private:
    const test::Samples mBefore, mAfter;
    const boost::function<void()> mOnEdit;
    mutable bool mIsEdited = false;
};

/// Its drive is away until the test says otherwise.
class AwaySource : public AudioSource {
public:
    explicit AwaySource(std::int64_t inLength) : AudioSource(nullptr, 0), mTone(MakeTone(1500.0, inLength)) {}

    std::int64_t GetSampleCount() const override { return std::ssize(mTone); }
    zodedezezuriz::AudioSampleType GetSampleType() const override { return zodedezezuriz::kAudioSampleType_Float32; }
    std::uint64_t GetNumAvailableChannels() const override { return 1; }
    bool GetAudioData(std::int64_t inStart, std::int64_t inCount, float* outSamples) const override {
        // While the drive is away the output stays untouched and the read reports failure.
        if (isThere) std::copy_n(mTone.begin() + inStart, inCount, outSamples);
        return isThere;
    }

    // Atomic because the test switches it while the spectral worker may be reading.
    std::atomic<bool> isThere{false};

private:
    const test::Samples mTone;
};

/// A spectrogram on screen. It asks again only when the document says that there is something new.
class View {
public:
    explicit View(const Document& inDocument)
        : mDocument(inDocument),
          mConnection(
              inDocument->ConnectSpectralDataUpdate([this](const AudioSequence::Ptr&, double inStart, double inLength) {
                  // Recorded before drawing, so that a test sees each notice in order even if
                  // drawing leads to a new request.
                  mNotices.emplace_back(inStart, inLength);
                  Draw();
              })) {}

    void Show(double inStart, double inStep, unsigned inColumns) {
        mStart = inStart;
        mStep = inStep;
        mColumns = inColumns;
        Draw();
    }

    bool IsComplete() const { return mIsComplete; }
    const std::vector<std::vector<std::uint16_t>>& GetPicture() const { return mPicture; }
    /// The row in which a channel is loudest at a column.
    std::ptrdiff_t GetLoudestRow(std::size_t inChannel, unsigned inColumn) const {
        // The picture holds one column after the other: 20 columns of 512 values are 10240
        // entries, and column 10 starts at 5120. Among equal values max_element takes the first,
        // so a column that is the same throughout gives row 0.
        const std::ptrdiff_t size = std::ssize(mPicture[inChannel]) / mColumns;
        const auto column = mPicture[inChannel].begin() + inColumn * size;
        return std::max_element(column, column + size) - column;
    }

    std::vector<std::pair<double, double>> mNotices;

private:
    void Draw() {
        unsigned values = 0;
        // Asked at each drawing, because a test may change the number of values between two of
        // them and the buffers must have the size that the document writes.
        mDocument->GetSpectralAttributes(&values, nullptr, nullptr);
        // Starts from zeros, so nothing of the previous picture can pass for a new result.
        mPicture.assign(mDocument->GetChannelCount(), std::vector<std::uint16_t>(std::size_t(mColumns) * values));
        std::vector<std::uint16_t*> outputs;
        for (auto& channel : mPicture) outputs.push_back(channel.data());
        mIsComplete = mDocument->GetSpectralData(mStart, mStep * mColumns, mColumns, 0.0, 0.0, outputs);
    }

    const Document mDocument;
    // Disconnects when the view goes, after which no notice can reach the captured pointer. It is
    // declared after the document and is therefore destroyed before it.
    const boost::signals2::scoped_connection mConnection;
    double mStart = 0.0, mStep = 1.0;
    unsigned mColumns = 1;
    bool mIsComplete = false;
    std::vector<std::vector<std::uint16_t>> mPicture;
};

class SpectrogramThreads : public testing::Test {
protected:
    // The store is a member, so it exists before the manager starts and still exists when the
    // destructor's body stops it.
    SpectrogramThreads() { SpectralDataManager::GetInstance().Initialize(); }
    ~SpectrogramThreads() override { SpectralDataManager::GetInstance().Terminate(); }

    /// Returns when the worker looks for columns far behind the document's end.
    SpectralDataRequest::Ptr RunEndlessRequest(const Document& inDocument) {
        const SpectralDataRequest::Ptr endless(new SpectralDataRequest);
        // 1e12 samples in 400000000 columns are 2500 samples a column. A new cache of its own
        // keeps it from finding columns that are there already.
        endless->Init(inDocument, 0.0, 1e12, 400000000, 512, kFFTWindowType_Hann, SpectralDataCache::Create());
        SpectralDataManager::GetInstance().PostRequest(endless, true);
        // Being posted is not enough: the callers need the worker to be busy with this request, so
        // this waits until the debug page lists an operation under its heading.
        mStore.PumpUntil([] {
            vidavad::UTF16StringStream page;
            vidavad::debug::WriteDebugMonitorPage("vtb.spectral.SpectralDataManager", page);
            return page.str().find(u"Current Operation:\r\n\t") != std::u16string::npos;
        });
        return endless;
    }

    test::DocumentStore mStore;
};

}  // namespace

TEST(SpectralDataRequest, SoundThatIsEditedWhileItIsComputedIsNotKept) {
    constexpr std::int64_t kLength = 100000;
    // kRow is 9000 * 1024 / 48000 = 192, where the tone after the edit stands; the tone before it
    // would stand in row 32.
    constexpr std::uint32_t kColumns = 40, kValues = 512, kRow = 9000 * 2 * kValues / 48000;
    // One step below the 512 values of a column and one above, because the two kinds of column are
    // stored and read by different calls of the cache.
    for (const double step : {10.0, 2048.0}) {
        const SpectralDataCache::Ptr cache = SpectralDataCache::Create();
        cache->SetDimensions(1, kLength);
        const Document document =
            AudioSourceSequence::CreateEmpty(u"", zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000));
        // The first read of the source invalidates the whole cache in the middle of the
        // computation, as an edit would.
        const AudioSource::Ptr source(new EditedSource(kLength, [&] { cache->InvalidateRange(0, kLength); }));
        document->GetAudioSourceChannel(0)->AddAudioSourceBlock(AudioSourceBlock::Create(0, kLength, 0, source), false);
        document->UpdateDuration();

        const auto draw = [&] {
            // A new request for each drawing, since a request is processed once.
            const SpectralDataRequest::Ptr request(new SpectralDataRequest);
            request->Init(document, 0.0, step * kColumns, kColumns, kValues, kFFTWindowType_Hann, cache);
            request->ProcessSpectralRequest();
        };
        const auto read = [&](std::uint32_t inColumn) {
            std::vector<std::uint16_t> values(kValues);
            double missingStart = 0.0, missingEnd = 0.0;
            const double start = inColumn * step;
            const bool isThere = step > kValues ? cache->GetColumn(inColumn, {values.data()})
                                                : cache->GetDisplayColumns(start, start + step, 1, {values.data()},
                                                                           missingStart, missingEnd);
            // A missing column gives -1, which differs from both tones' rows.
            return isThere ? std::max_element(values.begin(), values.end()) - values.begin() : -1;
        };
        draw();
        // Missing columns and columns of the new tone both pass here; the old tone in row 32 does
        // not.
        for (std::uint32_t i = 0; i < kColumns; ++i)
            EXPECT_NE(1500 * 2 * kValues / 48000, read(i)) << step << ", " << i;
        // The source has settled on the new tone, so now each column must be there and show it.
        draw();
        for (std::uint32_t i = 0; i < kColumns; ++i) EXPECT_EQ(kRow, read(i)) << step << ", " << i;
    }
}

TEST_F(SpectrogramThreads, TonesStandInTheirRowsAtEveryZoom) {
    const Document document = test::MakeDocument({MakeTone(1500.0, 400000), MakeTone(9000.0, 400000)});
    View view(document);
    for (const unsigned values : {512u, 64u, 4096u}) {
        document->SetSpectralAttributes(values, kFFTWindowType_Hann, 1.0);
        // From several columns a sample, through exactly twice the number of values and half a
        // sample more, to wide gaps between columns. The last reaches 100000 + 30 * 9000 = 370000,
        // still within the 400000 samples.
        for (const double step : {0.3, 4.0, 2.0 * values, 2.0 * values + 0.5, 9000.0}) {
            SCOPED_TRACE(testing::Message() << values << " values, step " << step);
            view.Show(100000.0, step, 30);
            mStore.PumpUntil([&] { return view.IsComplete(); });
            for (const unsigned column : {0u, 14u, 29u}) {
                // With 64 values the tones belong in rows 4 and 24, with 4096 in rows 256 and
                // 1536.
                EXPECT_EQ(std::lround(1500.0 * 2 * values / kRate), view.GetLoudestRow(0, column));
                EXPECT_EQ(std::lround(9000.0 * 2 * values / kRate), view.GetLoudestRow(1, column));
            }
        }
    }
}

TEST_F(SpectrogramThreads, AChannelThatWasTakenOutIsSilent) {
    const Document document = test::MakeDocument({MakeTone(1500.0, 100000), MakeTone(9000.0, 100000)});
    View view(document);
    for (const double step : {10.0, 2000.0}) {
        view.Show(0.0, step, 20);
        mStore.PumpUntil([&] { return view.IsComplete(); });
        document->RemoveAudioSourceChannel(1);
        // Columns from before the removal must not answer the next Show, or the second channel
        // would still have its tone.
        document->PurgeSpectralCache();
        view.Show(0.0, step, 20);
        mStore.PumpUntil([&] { return view.IsComplete(); });
        EXPECT_EQ(32, view.GetLoudestRow(0, 10));
        // Draw fills the picture with zeros, so a channel that was merely skipped would not pass:
        // all 20 * 512 values must have been written as 216.
        EXPECT_EQ(std::vector<std::uint16_t>(20 * 512, 216), view.GetPicture()[1]);
    }
}

TEST_F(SpectrogramThreads, GoesOnBehindAudioThatCannotBeRead) {
    const Document document = test::MakeDocument({MakeTone(1500.0, 300000)});
    const AudioSource::Ptr missing = CreateRawBufferAudioSource(nullptr, 0);
    document->GetAudioSourceChannel(std::uint64_t{0})
        ->AddAudioSourceBlock(AudioSourceBlock::Create(150000, 160000, 0, missing), true);
    View view(document);
    for (const double step : {1000.0, 5000.0}) {
        // Puts column 25 at 152000, inside the unreadable stretch, at both steps. Columns 10 and
        // 40 lie on either side of it: at 137000 and 167000 with step 1000, at 77000 and 227000
        // with step 5000.
        view.Show(152000.0 - 25 * step, step, 50);
        // Unreadable audio must count as done, or this would wait forever.
        mStore.PumpUntil([&] { return view.IsComplete(); });
        EXPECT_EQ(32, view.GetLoudestRow(0, 10));
        EXPECT_EQ(216, view.GetPicture()[0][25 * 512 + 32]);
        EXPECT_EQ(32, view.GetLoudestRow(0, 40));
    }
}

TEST_F(SpectrogramThreads, ShowsWhatComesBackWithItsDrive) {
    test::ManualClock clock;
    const Document document = test::MakeDocument({test::Samples(300000)});
    const boost::intrusive_ptr<AwaySource> source(new AwaySource(300000));
    document->GetAudioSourceChannel(std::uint64_t{0})
        ->AddAudioSourceBlock(AudioSourceBlock::Create(0, 300000, 0, source), true);
    View view(document);
    for (const double step : {10.0, 3000.0}) {
        source->isThere = false;
        // In the second round the tone is known from the first, so the cache has to be emptied
        // while the drive is away.
        document->PurgeSpectralCache();
        view.Show(0.0, step, 50);
        mStore.PumpUntil([&] { return view.IsComplete(); });
        EXPECT_NE(32, view.GetLoudestRow(0, 10));
        source->isThere = true;
        // The view asks again itself on each turn, and the manual clock moves a second at a time,
        // so the test need not spend real time waiting.
        mStore.PumpUntil([&] {
            clock.Advance(std::chrono::seconds(1));
            view.Show(0.0, step, 50);
            return view.GetLoudestRow(0, 10) == 32;
        });
    }
}

TEST_F(SpectrogramThreads, ZoomedOutItIsCoarseAtFirstAndZoomedInItComesAtOnce) {
    const Document document = test::MakeDocument({test::MakeNoise(600000)});
    View view(document);
    view.Show(0.0, 3000.0, 200);
    mStore.PumpUntil([&] { return view.IsComplete(); });
    // 200 columns of 3000 samples span the whole document. More than one notice means that the
    // view could draw something before everything was computed.
    EXPECT_GT(view.mNotices.size(), 1u);
    EXPECT_EQ(0.0, view.mNotices.front().first);

    view.mNotices.clear();
    view.Show(1000.0, 4.0, 100);
    mStore.PumpUntil([&] { return view.IsComplete(); });
    // One single notice: 100 columns of 4 samples are 400, with one more column and one more
    // sample added, 405 in all from 1000.
    EXPECT_EQ((std::vector{std::pair(1000.0, 400.0 + 4.0 + 1.0)}), view.mNotices);
}

TEST_F(SpectrogramThreads, AViewPastTheEndComesToRest) {
    const Document document = test::MakeDocument({test::MakeNoise(100000)});
    const Document other = test::MakeDocument({test::MakeNoise(1000)});
    View view(document), witness(other);
    // The sound ends after 20 of the 50 columns. If the missing rest led to a request at each
    // notice, the view would never stop asking.
    view.Show(0.0, 5000.0, 50);
    for (int i = 0; i < 5; ++i) {  // each of them is served after everything that the view has asked for
        witness.Show(i, 1.0, 10);
        mStore.PumpUntil([&] { return witness.IsComplete(); });
    }
    const std::size_t notices = view.mNotices.size();
    for (int i = 5; i < 10; ++i) {
        witness.Show(i * 10, 1.0, 10);
        mStore.PumpUntil([&] { return witness.IsComplete(); });
    }
    EXPECT_EQ(notices, view.mNotices.size());
    // Column 5 starts at 25000, within the noise. Row 0 would also be the answer for a column that
    // was never filled.
    EXPECT_NE(0, view.GetLoudestRow(0, 5));
}

TEST_F(SpectrogramThreads, AViewWhoseWishWasRefusedHearsWhenToAskAgain) {
    const Document document = test::MakeDocument({test::MakeNoise(100000)});
    View view(document);
    view.Show(0.0, 3000.0, 30);
    mStore.PumpUntil([&] { return view.IsComplete(); });

    // Keeps the worker occupied, so that the view's next wishes wait in line.
    const auto endless = RunEndlessRequest(test::MakeDocument({test::MakeNoise(1000)}));
    view.Show(3000.0, 3000.0, 29);  // all there, so what is asked for in vain has nothing to compute
    EXPECT_TRUE(view.IsComplete());
    view.Show(30000.0, 10.0, 50);  // refused, because the last wish covers it
    // Frees the worker. The waiting request finds nothing new to compute, yet it must send its
    // promised notice, since that is what makes the view draw the columns at 30000.
    endless->Cancel();
    mStore.PumpUntil([&] { return view.IsComplete(); });
}

TEST_F(SpectrogramThreads, AViewHearsThatItsColumnsAreThereAlsoWhenItsWishCutShortWhatBroughtThem) {
    const Document document = test::MakeDocument({test::MakeNoise(100000)});
    const SpectralDataCache::Ptr cache = SpectralDataCache::Create();
    cache->SetDimensions(1, 100000);
    RunEndlessRequest(document);
    const SpectralDataRequest::Ptr last(new SpectralDataRequest);
    last->Init(document, 0.0, 90000.0, 30, 512, kFFTWindowType_Hann, cache);
    last->ProcessSpectralRequest();  // brings them between the view's look and its wish
    // Delivers the notices of the last request before the view exists, so that any notice the view
    // gets must come from its own wish.
    mStore.Pump();
    View view(document);
    // Reaches to 2e12, beyond the 1e12 of the request that is running, though the cache already
    // holds the 30 columns that lie in the document.
    PostFullResolutionRequest(document, 0.0, 2e12, 30, 512, kFFTWindowType_Hann, cache);
    mStore.PumpUntil([&] { return !view.mNotices.empty(); });
}

TEST_F(SpectrogramThreads, ShowsTheSoundThatIsThereHoweverItWasEditedScrolledAndZoomed) {
    // The fixed seed repeats the same edits in every run; how the worker's progress falls between
    // them still varies.
    std::mt19937 random(7);
    const auto pick = [&](std::int64_t inLimit) {
        return static_cast<std::int64_t>(random() % static_cast<unsigned>(inLimit));
    };
    const Document document = test::MakeDocument({test::MakeNoise(300000, 1), test::MakeNoise(300000, 2)});
    View view(document);
    constexpr unsigned kSizes[] = {64, 128, 256};
    constexpr double kSteps[] = {8.0, 32.0, 100.0, 700.0, 2000.0};
    for (int round = 0; round < 25; ++round) {
        double start = 0.0, step = 100.0;
        for (int i = 0; i < 40; ++i) {
            const std::int64_t position = pick(250000);
            // Five of eight numbers edit, change attributes or zoom, one each; the other three
            // scroll.
            switch (pick(8)) {
                case 0:
                    // At least one sample long, so the range is never empty.
                    document->AddSilence(position, position + pick(20000) + 1, true);
                    break;
                case 1:
                    document->ReplaceAudio(test::MakeSelection(
                        {test::MakeNoise(5000, random()), test::MakeNoise(5000, random())}, position));
                    break;
                case 2:
                    document->RemoveAudio(position, position + 1000, true);
                    document->AddSilence(position, position + 1000, false);
                    break;
                case 3:
                    document->SetSpectralAttributes(kSizes[pick(3)], static_cast<FFTWindowType>(pick(6)), 1.0);
                    break;
                case 4:
                    step = kSteps[pick(5)];
                    // Up to 999 steps, which at step 2000 is far past the end of the sound.
                    start = step * static_cast<double>(pick(1000));
                    break;
                default:
                    start += step * static_cast<double>(pick(30));
            }
            view.Show(start, step, 150);
            // Leaves notices waiting about half the time, so that they arrive after later edits
            // and moves.
            if (pick(2)) mStore.Pump();
        }
        start = std::min(start, 299000.0 - 150 * step);
        // Back onto a whole multiple of the step after the limit above: at step 700 that limit is
        // 194000, which becomes 277 * 700 = 193900. At step 2000 it is -1000, hence the maximum
        // with zero.
        start = std::max(std::floor(start / step) * step, 0.0);
        view.Show(start, step, 120);
        mStore.PumpUntil([&] { return view.IsComplete(); });

        const Document copy = AudioSourceSequence::CreateByCopy(document, u"Copy", false, false);
        unsigned values = 0;
        FFTWindowType window{};
        document->GetSpectralAttributes(&values, &window, nullptr);
        // The copy gets the same values and window explicitly, because the pictures are compared
        // value by value.
        copy->SetSpectralAttributes(values, window, 1.0);
        View afresh(copy);
        afresh.Show(start, step, 120);
        mStore.PumpUntil([&] { return afresh.IsComplete(); });
        // Stops at the first difference, as each later round goes on with the same document.
        ASSERT_EQ(afresh.GetPicture(), view.GetPicture()) << "round " << round << ", step " << step;
    }
}

TEST_F(SpectrogramThreads, StopsAtAnyMoment) {
    const Document document = test::MakeDocument({test::MakeNoise(300000)});
    View view(document);
    for (int i = 0; i < 100; ++i) {
        view.Show(i, i % 2 ? 10.0 : 2000.0, 2000);
        // Zero to nine yields let the stop fall at different moments of the worker's progress.
        for (int wait = 0; wait < i % 10; ++wait) std::this_thread::yield();
        SpectralDataManager::GetInstance().Terminate();
        SpectralDataManager::GetInstance().Initialize();
    }
    // After a hundred restarts the manager must still serve a request to its end.
    view.Show(0.0, 10.0, 200);
    mStore.PumpUntil([&] { return view.IsComplete(); });
}

TEST_F(SpectrogramThreads, HoldsNoDocumentThatAsksWhenItHasStopped) {
    struct Request : SpectralDataRequest {
        explicit Request(int& ioEnds) : ends(ioEnds) {}
        ~Request() override { ++ends; }
        int& ends;
    };
    SpectralDataManager::GetInstance().Terminate();
    int ends = 0;
    // The request refers to the counter, which is declared first and so outlives it.
    SpectralDataRequest::Ptr request(new Request(ends));
    request->Init(test::MakeDocument({test::MakeNoise(1000)}), 0.0, 1000.0, 10, 512, kFFTWindowType_Hann,
                  SpectralDataCache::Create());
    SpectralDataManager::GetInstance().PostRequest(request, false);
    // Gives up the test's own reference. The count reaches one only if the stopped manager kept
    // none, and with the request goes its hold on the document.
    request = nullptr;
    EXPECT_EQ(ends, 1);
}
