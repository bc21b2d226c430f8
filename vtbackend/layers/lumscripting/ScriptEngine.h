/// Runs scripts (ECMAScript 5) that use the registered script classes.
#pragma once

#include "vtbackend/layers/lumscripting/ScriptObject.h"
#include "vtbackend/layers/lumscripting/ScriptValues.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstddef>
#include <memory>

namespace lumscripting {

/// Every script class is a global constructor that carries the class-level items; new works where the class has a
/// constructor item. Members read and write like those of any object; a refused write leaves the old value.
///
/// The engine belongs to the thread that made it, and so do all others while it lives. An object belongs to the first
/// engine that sees it, and is of no use to another. Scripts have as much time as they like.
class ScriptEngine {
public:
    static constexpr std::size_t kUsualMemory = 256 << 20;

    /// A script that wants more bytes than this, for its own values or those of objects, ends with an error.
    explicit ScriptEngine(std::size_t inMostMemory = kUsualMemory);
    ~ScriptEngine();
    ScriptEngine(const ScriptEngine&) = delete;
    ScriptEngine& operator=(const ScriptEngine&) = delete;

    void SetGlobal(const char* inName, const boost::intrusive_ptr<ScriptObject>& inObject);

    /// The value of the last statement: bool, double, UTF16String or a pointer to a ScriptObject, and empty for all
    /// else. An error that the script doesn't catch is a ScriptException with its text and line.
    Value Evaluate(const UTF8String& inScript);

private:
    struct Impl;
    std::unique_ptr<Impl> mImpl;
};

}  // namespace lumscripting
