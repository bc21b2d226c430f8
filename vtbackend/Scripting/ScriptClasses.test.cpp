// The script classes as scripts meet them.

#include "support/FormatFolder.h"
#include "support/TestBlock.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/layers/dsp/Filtering.h"
#include "vtbackend/layers/lumscripting/ScriptDefinitions.h"
#include "vtbackend/layers/lumscripting/ScriptEngine.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/Scripting/IOFormatObject.h"
#include "vtbackend/Scripting/KeyframeContainerProxy.h"
#include "vtbackend/Scripting/PeerLinkConnectionEvent.h"
#include "vtbackend/Scripting/ShapingTestObject.h"
#include "vtbackend/Scripting/Utility.h"
#include "vtbackend/Scripting/VtScriptObject.h"

#include <gtest/gtest.h>

using namespace vts::dom;

namespace {

/// The definitions are made once in the process, when the first engine starts; the plug-ins must be there by then.
class ScriptClasses : public testing::Test {
protected:
    // The wave plug-in must lie in the folder before the host is initialized. GoogleTest runs this
    // before it constructs the suite's first fixture, so the host is also ready before any mEngine
    // starts.
    static void SetUpTestSuite() {
        sFolder = new test::FormatFolder;
        sFolder->AddWave();
        vtb::FerroHost::Instance().Initialize(nullptr, {}, {});
    }
    // The host is terminated before the folder is deleted, so that the plug-ins' folder outlives
    // the host that was set up with it.
    static void TearDownTestSuite() {
        vtb::FerroHost::Instance().Terminate();
        delete sFolder;
    }

    // The any_cast does not convert: T must be exactly the type that the result holds. Script
    // numbers are therefore asked for as double even where they are whole, such as a length;
    // another type throws bad_any_cast.
    template <class T>
    T Get(const std::string& inScript) {
        return boost::any_cast<T>(*mEngine.Evaluate(inScript));
    }
    std::string GetText(const std::string& inScript) {
        return vidavad::utility::UTF16to8(Get<vidavad::UTF16String>(inScript));
    }
    // Only a ScriptException becomes text. Any other exception leaves this function and fails the
    // test.
    std::string GetError(const std::string& inScript) {
        try {
            mEngine.Evaluate(inScript);
        } catch (const lumscripting::ScriptException& error) {
            return error.what();
        }
        return "none";
    }

    static inline test::FormatFolder* sFolder;
    // GoogleTest makes a new fixture for each test, so script variables live on from one
    // evaluation to the next within a test, but not into the following test. The folder, being
    // static, is shared by the suite.
    lumscripting::ScriptEngine mEngine;
};

}  // namespace

TEST_F(ScriptClasses, AreThereWithAllTheirItemsAndHelpTexts) {
    const struct {
        const char* name;
        const char* classItems;
        const char* objectItems;
    } classes[] = {{"AudioFileFormat", "FORMAT_WAVE_PCM", "id,title,extensions"},
                   {"DocumentOpenParameter", "", "path,assetFolder,pluginGuid,privateSettings"},
                   {"KeyframeContainer", "", "insertKeyframe,splines,readOnly,keyframes"},
                   {"PeerLink", "createConnection,TolvoServer", ""},
                   {"PeerLinkConnectionEvent", "EVENT_CONNECTION", "isConnected,serverName"},
                   {"SampleConverter", "",
                    "testSampleConverter_FromNormalizedFloat,testDeInterleave32BitFloat,testDeInterleave24Bit,"
                    "testDeInterleave16Bit,testDeInterleave8Bit"},
                   {"Shaping", "",
                    "setAdaptLevels,setStrength,getStrength,setCrossover,setMaxBoost,getMaxBoost,setMaxCut,getMaxCut"},
                   {"SilenceUtils", "useDeterministicNoiseBuffer,useTrueSilenceInsteadOfNoise", ""}};
    for (const auto& expected : classes) {
        const std::string name = expected.name;
        // Object.keys lists only enumerable properties, in their order, so a changed order of
        // items fails as well as a missing one. Items of the class itself and items of its objects
        // are checked apart; without items the joined text is empty.
        EXPECT_EQ(GetText("Object.keys(" + name + ").join()"), expected.classItems);
        EXPECT_EQ(GetText("Object.keys(" + name + ".prototype).join()"), expected.objectItems);
        const auto definition = lumscripting::definition::ScriptDefinitions::GetInstance().Find(name);
        EXPECT_FALSE(definition->GetDescription().empty());
        for (const auto& item : definition->GetItems()) EXPECT_FALSE(item->GetHelp().empty()) << item->GetName();
    }
}

TEST_F(ScriptClasses, FileFormatsAreConstructedFromTheirConstants) {
    EXPECT_EQ(GetText("var wave = new AudioFileFormat(AudioFileFormat.FORMAT_WAVE_PCM); wave.extensions[0]"), "wav");
    EXPECT_TRUE(Get<bool>("wave.id === AudioFileFormat.FORMAT_WAVE_PCM"));
    // An unknown format is no error for the constructor: the script gets an object whose id is
    // empty.
    EXPECT_EQ(GetText("new AudioFileFormat('something else').id"), "");
    const boost::intrusive_ptr<IOFormatObject> first(new IOFormatObject), same(new IOFormatObject);
    first->Initialize(vtb::FerroHost::GetNativeHandlerID(vtb::FerroHost::kNativePlugin_Wave));
    EXPECT_FALSE(first->IsEqual(same));
    // The text to construct from is the plug-in's id, a colon and the format's id. Until it is
    // constructed, the second object differs from the initialized one.
    EXPECT_TRUE(same->Construct(first->GetPluginID().AsString() + u":" + first->GetFormatID()));
    EXPECT_TRUE(first->IsEqual(same));
}

TEST_F(ScriptClasses, DocumentsAreNamedByPathsThatExist) {
    // A path that does not exist raises no error, and the property keeps what it had: nothing
    // here, and "/tmp" for the folder below.
    EXPECT_EQ(GetText("var open = new DocumentOpenParameter(); open.path = '/missing.wav'; open.path"), "");
    EXPECT_EQ(GetText("open.assetFolder = '/tmp'; open.assetFolder = '/missing'; open.assetFolder"), "/tmp");
    // An empty text is accepted and clears the folder, so the joined result is only the
    // pluginGuid, which takes any text.
    EXPECT_EQ(GetText("open.assetFolder = ''; open.pluginGuid = 'any text'; open.assetFolder + open.pluginGuid"),
              "any text");
}

TEST_F(ScriptClasses, AnInsertedKeyframeIsHeardInTheNextBlock) {
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
    const vtb::AudioFaderComponent::Ptr fader(new vtb::AudioFaderComponent(format));
    boost::intrusive_ptr<vtc::KeyframeContainer> line = fader->GetAudioParameterList()->GetKeyframeContainer(0);
    const boost::intrusive_ptr<KeyframeContainerProxy> proxy(new KeyframeContainerProxy);
    mEngine.SetGlobal("volume", proxy);
    // The proxy has no function yet that would give it a container, and the script gets the error
    // of calling the empty one.
    EXPECT_EQ(GetError("volume.splines"), "Error: call to empty boost::function (line 1)");
    // The line is captured by reference, so setting the variable to null further down changes what
    // the proxy finds. The lambda must not be called after this test has ended.
    proxy->Initialize([&] { return line; });

    fader->SetAutomationModeOnAllParameters(vtb::kAutomationMode_Read);
    fader->SetProcSize(100);
    fader->Start(0, 1000, 0, true, false, nullptr);
    test::TestBlock before(format, 100, 1.0f), after(format, 100, 1.0f);
    fader->ProcessInplace(0, &before, 100, 0);
    // With no keyframe inserted yet, the fader leaves the last sample at 1.
    EXPECT_EQ(before.At(0, 99), 1.0f);
    // The arguments are the sample and then the value. The later keyframe goes in at -5, so
    // negative positions are allowed, and this order of insertion is the reverse of the sorted one
    // checked below.
    EXPECT_TRUE(Get<bool>("volume.insertKeyframe(100, 0) && volume.insertKeyframe(-5, 0)"));
    fader->ProcessInplace(100, &after, 100, 100);
    // The second block covers samples 100 to 199, and only its last sample is tested. The gain
    // thus has the whole block to come down to the keyframe's 0.
    EXPECT_LT(after.At(0, 99), 0.1f);

    EXPECT_EQ(GetText("volume.keyframes.map(function(k) { return [k.value, k.sample, k.hold, k.select] }).join(' ')"),
              "0,-5,false,false 0,100,false,false");
    // 3000000000 is above 2147483647, the largest signed 32-bit integer. It must be refused as a
    // wrong argument and not wrap to another position.
    EXPECT_EQ(GetError("volume.insertKeyframe(3000000000, 0)"),
              "Error: Wrong arguments, expected insertKeyframe(sample, value) (line 1)");
    line = nullptr;  // the track is gone
    // The order of these three checks matters. The first read after the loss still gives an empty
    // list and the insertion gives false; only the later read finds the object invalid and throws.
    EXPECT_EQ(Get<double>("volume.keyframes.length"), 0.0);
    EXPECT_FALSE(Get<bool>("volume.insertKeyframe(0, 0)"));
    EXPECT_EQ(GetError("volume.keyframes"), "Error: The object is invalid (line 1)");
}

TEST_F(ScriptClasses, ShapingWorksOnTheConnectedDither) {
    const boost::intrusive_ptr<ShapingTestObject> shaping(new ShapingTestObject);
    const auto dither = boost::make_shared<dsp::Dither>();
    mEngine.SetGlobal("shaping", shaping);
    shaping->Connect(dither);
    // A connected dither is not enough: it also has to be initialized, which happens only below.
    EXPECT_EQ(GetError("shaping.getStrength()"), "Error: The object is not connected (line 1)");
    dither->SetSampleRate(48000);
    dither->Initialize();
    // Strength comes back rounded to thousandths, so 0.6666 reads as 0.667, while -3 returns
    // unchanged.
    EXPECT_TRUE(Get<bool>("shaping.setStrength(0.6666) && shaping.setMaxBoost(-3)"));
    EXPECT_EQ(Get<double>("shaping.getStrength()"), 0.667);
    EXPECT_EQ(Get<double>("shaping.getMaxBoost()"), -3.0);
    shaping->Disconnect();
    EXPECT_EQ(GetError("shaping.setMaxCut(1)"), "Error: The object is not connected (line 1)");
}

TEST_F(ScriptClasses, ConnectionsAreMadeByClassName) {
    // The name of a script class yields an object of that class, while the server constant yields
    // undefined and no error.
    EXPECT_TRUE(Get<bool>("PeerLink.createConnection('KeyframeContainer') instanceof KeyframeContainer"));
    EXPECT_TRUE(Get<bool>("PeerLink.createConnection(PeerLink.TolvoServer) === undefined"));
    const boost::intrusive_ptr<PeerLinkConnectionEvent> event(new PeerLinkConnectionEvent);
    event->SetName(u"studio");
    mEngine.SetGlobal("event", event);
    // The script joins the three values without separators: "studio", "false" and the text of the
    // constant.
    EXPECT_EQ(GetText("event.serverName + event.isConnected + PeerLinkConnectionEvent.EVENT_CONNECTION"),
              "studiofalsePeerLinkConnection.ConnectionEvent");
}

TEST_F(ScriptClasses, ConversionsAreMeasuredOverTheReferenceFile) {
    const std::string make = "var converter = PeerLink.createConnection('SampleConverter'); ";
    // Timings vary, so the result only has to be a number that is not negative. The list includes
    // the highest channel index, 2 of 3 channels, and an empty run with size and count 0.
    for (const char* call : {"testDeInterleave8Bit(2, 2, 50000, 2)", "testDeInterleave16Bit(3, 1, 1000, 1, 2)",
                             "testDeInterleave24Bit(1, 4, 1000, 1)", "testDeInterleave32BitFloat(6, 6, 0, 0)",
                             "testSampleConverter_FromNormalizedFloat(1000, 10, 14)"})
        EXPECT_GE(Get<double>(make + "converter." + call), 0.0) << call;
    // These are refused in turn for zero channels, for index 2 where the 2 channels are 0 and 1,
    // for a size of 1000 times 1000000000 samples, and for a negative size.
    for (const char* call :
         {"testDeInterleave8Bit(0, 2, 10, 1)", "testDeInterleave8Bit(2, 1, 10, 1, 2)",
          "testDeInterleave8Bit(1000, 1000, 1000000000, 1)", "testSampleConverter_FromNormalizedFloat(-1, 1, 0)"})
        EXPECT_NE(GetError(make + "converter." + call).find("Wrong arguments"), std::string::npos) << call;
}

TEST_F(ScriptClasses, WhatAnObjectTakesForAScriptCountsTowardsItsLimit) {
    // 8 << 20 is 8388608 bytes. The fixture's engine is not used here, which is why this test
    // needs its own way to get errors.
    lumscripting::ScriptEngine engine(8 << 20);
    const auto getError = [&](const char* inScript) -> std::string {
        try {
            engine.Evaluate(inScript);
        } catch (const lumscripting::ScriptException& error) {
            return error.what();
        }
        return "none";
    };
    // 100000000 floats take 400000000 bytes, far above the limit. In the last script the array
    // keeps every object with its text of 1048576 characters, so only the failed allocation can
    // end the endless loop.
    for (const char* script :
         {"PeerLink.createConnection('SampleConverter').testDeInterleave32BitFloat(1, 1, 100000000, 0)",
          "PeerLink.createConnection('SampleConverter').testDeInterleave32BitFloat(1, 100000000, 0, 0)",
          "PeerLink.createConnection('SampleConverter').testSampleConverter_FromNormalizedFloat(100000000, 0, 0)",
          "var all = [], text = 'x'.repeat(1 << 20); for (;;) { var open = new DocumentOpenParameter(); "
          "open.privateSettings = text; all.push(open); }"})
        EXPECT_EQ(getError(script), "Error: alloc failed (line 1)") << script;
    // Setting all to null lets go of the objects kept before, while text is still there from the
    // last script. Each new object refers to itself, so counting references alone could not free
    // it; a hundred of them pass only if such cycles are collected on the way.
    EXPECT_EQ(getError("all = null; for (var i = 0; i < 100; ++i) { var open = new DocumentOpenParameter(); "
                       "open.self = open; open.privateSettings = text; }"),
              "none");
}

TEST_F(ScriptClasses, NumbersAndEffectsAreTranslatedForScripts) {
    const std::int64_t largest = std::int64_t(1) << 53;
    EXPECT_EQ(utility::ConvertInt64ToDouble(largest), 9007199254740992.0);
    // 2^53 + 1 is the first integer that a double cannot hold; it would round to 2^53. Its
    // negative counterpart passes, because only the upper end is tested.
    EXPECT_THROW(utility::ConvertInt64ToDouble(largest + 1), lumscripting::ScriptException);
    EXPECT_NO_THROW(utility::ConvertInt64ToDouble(-largest - 1));
    const auto id = utility::GetComponentID(u"Amplify");
    EXPECT_TRUE(utility::IsComponentID(id));
    EXPECT_EQ(utility::GetComponentName(id), u"Amplify");
    EXPECT_EQ(utility::GetComponentID(u"amplify"), u"");
}

TEST(VtScriptObject, ThrowsTheTextsThatScriptsKnow) {
    struct Session : VtScriptObject {
        explicit Session(bool inIsEqualByClass) : VtScriptObject("KeyframeContainer", inIsEqualByClass) {}
    };
    using Type = VtScriptObject::ExceptionType;
    const auto getText = [](int inType) -> std::string {
        try {
            VtScriptObject::Throw(static_cast<Type>(inType));
        } catch (const lumscripting::ScriptException& error) {
            return error.what();
        }
    };
    // This holds only while no VtScriptObject has been constructed in the process, so it has to
    // come before the two sessions are made.
    EXPECT_EQ(getText(1), "General failure");
    const boost::intrusive_ptr<Session> first(new Session(true)), second(new Session(false));
    const char* const texts[] = {
        "General failure", "The object is invalid", "Index is out of range", "Document doesn't exists", "",
        "General failure"};
    // Type 4 throws the parameter error, whose text is empty. Types 0 and 5 lie outside the
    // enumeration and fall back to the general failure.
    for (int type = 0; type < 6; ++type) EXPECT_EQ(getText(type), texts[type]);

    EXPECT_FALSE(first->IsEqual(second));  // neither has a definition
    const boost::intrusive_ptr<Session> closed(new Session(true));
    closed->Invalidate();  // before there is an engine that it could be handed to
    EXPECT_FALSE(closed->IsValid());
    // Starting an engine makes the definitions, so the lookup below has to follow it.
    const lumscripting::ScriptEngine engine;
    const auto definition = lumscripting::definition::ScriptDefinitions::GetInstance().Find("KeyframeContainer");
    first->SetDefinition(definition);
    second->SetDefinition(definition);
    // The object that is asked decides: the first compares by class name, the second does not, so
    // equality is not symmetric here.
    EXPECT_TRUE(first->IsEqual(second));
    EXPECT_FALSE(second->IsEqual(first));
    EXPECT_THROW(first->ThrowInvalidObject(true), lumscripting::ScriptException);
    EXPECT_FALSE(first->IsValid());
}
