/*
 * Drives the script engine from outside, by running short scripts and comparing their outcome as
 * text. The scripts work on Door, a class registered here with one member for each situation of
 * interest. Answer runs a script and turns its value, through Show, or its error into a string.
 * Door counts its live instances, so a test can end its engine in an inner block and then see
 * whether an object was left behind. The last two tests bring in a second thread, once to run the
 * engine and once to send calls to it.
 */
#include "vtbackend/layers/lumscripting/ScriptEngine.h"

#include "support/MainLoop.h"
#include "vtbackend/layers/lumscripting/ScriptClass.h"

#include <gtest/gtest.h>

#include <atomic>
#include <stdexcept>
#include <thread>

using namespace lumscripting;

namespace {

/// Counts how many live, and misbehaves in all the ways that members can.
class Door : public ScriptObject {
public:
    // Atomic because doors are also made and destroyed on the scripting thread of a test that runs
    // its engine outside the main thread.
    static inline std::atomic<int> sCount = 0;

    Door() : ScriptObject("Door") { ++sCount; }
    ~Door() override { --sCount; }

    // Construct in the engine ignores the false of a refused width, so new Door(-2) still yields a
    // door, with mWidth at its initial 0.
    bool Build(double inWidth) { return SetWidth(inWidth); }
    double GetWidth() const { return mWidth; }
    // False tells the caller that the write was refused, and mWidth keeps its old value. Zero and
    // NaN are refused like negative widths.
    bool SetWidth(double inWidth) {
        if (inWidth > 0) mWidth = inWidth;
        return inWidth > 0;
    }
    UTF16String Paint(UTF16String inColour, int inCoats) {
        return inColour + UTF16String(static_cast<std::size_t>(inCoats), u'!');
    }
    // Each branch takes another path through the engine's Perform: the first two pass on their own
    // text, while the thrown int is no std::exception and becomes "General failure".
    bool Break(UTF8String inHow) {
        if (inHow == "text") throw ScriptException("The 🚪 is broken");
        if (inHow == "standard") throw std::runtime_error("splinters");
        throw 1;
    }
    // The door already has an adapter when a script calls this, and PushAdapter reuses it, so the
    // script gets an identical object and === holds.
    boost::intrusive_ptr<ScriptObject> GetSelf() { return this; }
    // The new door has no context yet; CallItem adopts it before its adapter is made. Build
    // doesn't run here, so the width is 0.
    boost::intrusive_ptr<ScriptObject> MakeOther() { return new Door; }
    // The call itself still succeeds, since validity is checked before it; the next use of the
    // door is refused.
    bool Lose() {
        Invalidate();
        return true;
    }
    bool IsOnMainThread() { return vidavad::threads::CurrentThreadIsMainThread(); }

    static const char* GetClassname() { return "Door"; }
    static const char* GetDescription() { return "A door"; }
    static void DefineObject() {
        using Definition = definition::ScriptObjectDefinitionBaseT<Door>;
        const auto addMethod = [](const char* inName, auto inResult, auto inParameters, auto inMember,
                                  bool inClassLevel = false, std::uint32_t inFlags = 0) {
            Definition::AddMethodItem(inName, inResult, inParameters, inMember, inClassLevel, inFlags, 0, "", nullptr);
        };
        const PropertyType<boost::intrusive_ptr<ScriptObject>> object;
        // The default of 1.0 is what makes new Door().width answer 1.
        Definition::AddConstructorItem(Parameters(ParameterType<double>(1.0, "width")), &Door::Build, 0, "", nullptr);
        Definition::AddReadWritePropertyItem("width", PropertyType<double>(), ParameterType<double>("width"),
                                             &Door::GetWidth, &Door::SetWidth, false, 0, 0, "", nullptr);
        addMethod("paint", PropertyType<UTF16String>(),
                  Parameters(ParameterType<UTF16String>("colour"), ParameterType<int>("coats")), &Door::Paint);
        addMethod("break", PropertyType<bool>(), Parameters(ParameterType<UTF8String>("how")), &Door::Break);
        addMethod("getSelf", object, Parameters(), &Door::GetSelf);
        addMethod("makeOther", object, Parameters(), &Door::MakeOther, true);
        addMethod("lose", PropertyType<bool>(), Parameters(), &Door::Lose);
        addMethod("isOnMainThread", PropertyType<bool>(), Parameters(), &Door::IsOnMainThread, false,
                  definition::kItem_OnUIThread);
        Definition::AddConstantItem("WOOD", UTF8String("oak"), true, 0, "", nullptr);
        // The name is taken already, and the first value must win: the tests expect Door.WOOD to
        // be "oak".
        Definition::AddConstantItem("WOOD", UTF8String("pine"), true, 0, "", nullptr);
        // Must stay last, because the tests need every item declared above it.
        throw std::runtime_error("what was declared stays");
    }

private:
    double mWidth = 0;
};

// Registers Door during static initialisation, before a test creates an engine and thereby has the
// definitions initiated.
const factory::ScriptObjectDefinitionRegistrar kDoor(new factory::ScriptObjectDefinitionInitiator<Door>);

// Numbers get the six decimals of std::to_string, so 42 reads "42.000000"; a number that the
// script itself joins to a text doesn't, as in "oak0".
std::string Show(const Value& inValue) {
    if (!inValue) return "nothing";
    if (const auto* flag = boost::any_cast<bool>(inValue.get())) return *flag ? "true" : "false";
    if (const auto* number = boost::any_cast<double>(inValue.get())) return std::to_string(*number);
    if (const auto* text = boost::any_cast<UTF16String>(inValue.get())) return vidavad::utility::UTF16to8(*text);
    return "object";
}

std::string Answer(ScriptEngine& ioEngine, const char* inScript) {
    try {
        return Show(ioEngine.Evaluate(inScript));
    } catch (const ScriptException& error) {
        return error.what();
    }
}

}  // namespace

TEST(ScriptEngine, AnswersScriptsAndReportsTheirErrors) {
    {
        ScriptEngine engine;
        // The cases share one engine, so their order matters: door is made in the sixth, keeps the
        // width 3, and is unusable after door.lose(). The thrown string has no stack, hence no
        // line in its answer.
        const struct {
            const char* script;
            const char* answer;
        } cases[] = {
            {"6 * 7", "42.000000"},
            {"'\\ud83d\\udeaa' + 'ü'", "🚪ü"},
            {"new Door().width", "1.000000"},
            {"new Door(2).width", "2.000000"},
            {"new Door(-2).width", "0.000000"},  // a refused constructor leaves an empty object
            {"var door = new Door(2); door.width = 3; door.width = -1; door.width", "3.000000"},
            {"door.paint('blåå🚪', 2)", "blåå🚪!!"},
            {"Door.WOOD + Door.makeOther().width", "oak0"},
            {"door.getSelf() === door && new Door(2).getSelf() !== door", "true"},
            {"Door()", "TypeError: Door can't be called without new (line 1)"},
            {"door.paint('red')", "Error: Wrong arguments, expected paint(colour, coats) (line 1)"},
            {"door.paint('red', 3000000000)", "Error: Wrong arguments, expected paint(colour, coats) (line 1)"},
            {"door.paint(door, 1)", "Error: Wrong arguments, expected paint(colour, coats) (line 1)"},
            {"door.width = 'wide'", "Error: Wrong arguments, expected width() (line 1)"},
            {"\n\ndoor.break('text')", "Error: The 🚪 is broken (line 3)"},
            {"door.break('standard')", "Error: splinters (line 1)"},
            {"door.break('')", "Error: General failure (line 1)"},
            {"try { door.break('text') } catch (e) { e.message }", "The 🚪 is broken"},
            {"Door.prototype.getSelf.call({})", "Error: The object is invalid (line 1)"},
            {"var get = door.getSelf; get()", "Error: The object is invalid (line 1)"},
            {"door.lose() && door.width", "Error: The object is invalid (line 1)"},
            {"throw '🚪'", "🚪"},
            {"missing.width", "ReferenceError: identifier 'missing' undefined (line 1)"},
            {"(function f() { f() })()", "RangeError: callstack limit (line 1)"},
        };
        for (const auto& test : cases) EXPECT_EQ(Answer(engine, test.script), test.answer) << test.script;
    }
    // The engine has to be gone by now, since destroying its heap is what releases the doors that
    // globals still hold.
    EXPECT_EQ(Door::sCount, 0);
}

TEST(ScriptEngine, ScriptsThatTakeAllMemoryEndWithAnErrorAndLeaveNothingBehind) {
    {
        ScriptEngine engine(8 << 20);
        // At 1 KiB charged for each door, 200000 doors come to about 195 MiB against a limit of 8
        // MiB, so the loop ends well only if dead doors give their memory back.
        EXPECT_EQ(Answer(engine, "for (var i = 0; i < 200000; ++i) new Door(i); 'done'"), "done");
        EXPECT_LT(Door::sCount, 1000);
        EXPECT_EQ(Answer(engine, "var all = []; for (;;) all.push(new Door(1).getSelf())"),
                  "Error: alloc failed (line 1)");
        // Dropping the array must free enough for the same engine to go on after the error.
        EXPECT_EQ(Answer(engine, "all = null; new Door(4).width"), "4.000000");
    }
    EXPECT_EQ(Door::sCount, 0);
}

TEST(ScriptEngine, ManyScriptsInARowUseNoMoreMemoryThanOne) {
    {
        ScriptEngine engine(4 << 20);
        // Each object refers to itself, so reference counts alone can't free it or its door. One
        // run leaves 200 doors at 1 KiB and 490000 characters of text; about six runs would fill
        // the 4 MiB if nothing were collected.
        const std::string garbage =
            "(function() { for (var i = 0; i < 200; ++i) { var a = {door: new Door(1)}; a.self = a; "
            "a.text = String(i).repeat(1000); } })(); 'done'";
        for (int i = 0; i < 200; ++i) ASSERT_EQ(Answer(engine, garbage.c_str()), "done") << i;
        EXPECT_LT(Door::sCount, 4000);
    }
    EXPECT_EQ(Door::sCount, 0);
}

TEST(ScriptEngine, AFrozenObjectGoesAsAnyOther) {
    {
        ScriptEngine engine;
        // The answers don't matter here, only that Finalize can clear the hidden pointer of a
        // frozen or sealed adapter. The second script adds a cycle through an heir.
        for (const char* script : {"var door = new Door(1); Object.freeze(door); door = null",
                                   "var door = new Door(1); var heir = Object.create(door); door.heir = heir; "
                                   "Object.freeze(heir); Object.freeze(door); door = heir = null",
                                   "var door = new Door(1); Object.seal(door); door = null"})
            Answer(engine, script);
        // About 293 MiB in total, more than the usual limit of 256 MiB.
        EXPECT_EQ(Answer(engine, "for (var i = 0; i < 300000; ++i) Object.freeze(new Door(1)); 'done'"), "done");
        EXPECT_LT(Door::sCount, 1000);
    }
    EXPECT_EQ(Door::sCount, 0);
}

TEST(ScriptEngine, WhatInheritsFromAnObjectDoesNotTakeItAlong) {
    {
        ScriptEngine engine;
        EXPECT_EQ(Answer(engine, "var door = new Door(2), heir = Object.create(door); heir.width"), "2.000000");
        // Dropping the heir runs the finalizer that it inherits, which must notice that the heir
        // isn't the door's adapter and leave the door alone.
        EXPECT_EQ(Answer(engine, "heir = null; door.getSelf() === door && door.width"), "2.000000");
    }
    EXPECT_EQ(Door::sCount, 0);
}

TEST(ScriptEngine, ObjectsOutliveTheirEngineAndAreOfNoUseToAnother) {
    boost::intrusive_ptr<ScriptObject> kept;
    const boost::intrusive_ptr<ScriptObject> ours = new Door;
    {
        ScriptEngine engine;
        kept = boost::any_cast<boost::intrusive_ptr<ScriptObject>>(*engine.Evaluate("Door.makeOther()"));
        EXPECT_EQ(kept->GetDefinition()->GetName(), "Door");
        engine.SetGlobal("ours", ours);
        EXPECT_EQ(Answer(engine, "ours.width = 6; ours.width"), "6.000000");
    }
    ScriptEngine other;
    // The adapter went with the first engine's heap, but the object still belongs to that engine's
    // context, so another can't adopt it.
    EXPECT_FALSE(kept->HasAdapter());
    EXPECT_THROW(other.SetGlobal("kept", kept), ScriptException);
    EXPECT_THROW(other.SetGlobal("ours", ours), ScriptException);
    EXPECT_EQ(static_cast<Door&>(*ours).GetWidth(), 6.0);
}

TEST(ScriptEngineThreads, ItemsOfTheUserInterfaceRunOnItsThreadWhileTheScriptWaits) {
    test::MainLoop loop;
    std::atomic<bool> done = false;
    std::string answer;
    std::thread scripting([&] {
        ScriptEngine engine;
        answer = Answer(engine, "new Door().isOnMainThread()");
        EXPECT_TRUE(threads::IsCurrentThreadExecutorScriptingThread());
        done = true;
    });
    // The main thread has to keep pumping, because the script waits for an item that runs there;
    // joining at once would block both.
    loop.PumpUntil([&] { return done.load(); });
    // Also makes it safe to read answer, which isn't atomic.
    scripting.join();
    EXPECT_EQ(answer, "true");
}

TEST(ScriptEngineThreads, CallsFromOtherThreadsRunWhenTheScriptUsesAnObject) {
    ScriptEngine engine;
    const boost::intrusive_ptr<Door> door = new Door;
    engine.SetGlobal("door", door);
    std::thread([&] {
        EXPECT_THROW(ScriptEngine(), ScriptException);
        threads::CallFunctionOnScriptingThread([] { throw 1; }, 0);  // costs those behind it nothing
        // The main thread is blocked in join, so this call can only be queued. Its copy of the
        // pointer keeps the door alive until it runs.
        EXPECT_TRUE(threads::CallFunctionOnScriptingThread([door] { door->Invalidate(); }, 0));
    }).join();
    // Evaluate runs the queued calls before the script, so the door is already invalid when its
    // width is read.
    EXPECT_EQ(Answer(engine, "door.width"), "Error: The object is invalid (line 1)");
}
