#include "vtbackend/Scripting/KeyframeContainerProxy.h"

#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/lumscripting/ScriptClass.h"

namespace vts::dom {

namespace {

using lumscripting::AnonObject;

const lumscripting::factory::ScriptObjectDefinitionRegistrar kRegistrar(
    new lumscripting::factory::ScriptObjectDefinitionInitiator<KeyframeContainerProxy>);

}  // namespace

/// A locked line takes it too: the lock is for the user's hand. Listeners belong to the user-interface thread.
bool KeyframeContainerProxy::InsertKeyFrame(int inSample, float inValue) {
    const auto container = mGetContainer();
    if (!container) {
        Invalidate();
        return false;
    }
    container->InsertKeyframe(inSample, inValue, false, false);
    vtb::ThreadUtils::CallFunctionOnUIThread([container] { container->SendKeyframesChangedSignal(false); });
    return true;
}

bool KeyframeContainerProxy::AreSplinesEnabled() {
    const auto container = mGetContainer();
    if (!container) Invalidate();
    return container && container->AreSplinesEnabled();
}

bool KeyframeContainerProxy::ReadOnly() {
    const auto container = mGetContainer();
    if (!container) Invalidate();
    return container && container->mReadOnly;
}

std::vector<boost::intrusive_ptr<AnonObject>> KeyframeContainerProxy::GetKeyframes() {
    std::vector<boost::intrusive_ptr<AnonObject>> objects;
    const auto container = mGetContainer();
    if (!container) return objects;
    vtc::KeyframeSet keyframes;
    container->GetKeyframes(keyframes);
    for (const auto& keyframe : keyframes) {
        const boost::intrusive_ptr<AnonObject> object = new AnonObject;
        object->SetValue("value", keyframe.value);
        object->SetValue("sample", keyframe.position);
        object->SetValue("hold", keyframe.hold);
        object->SetValue("select", keyframe.selected);
        objects.push_back(object);
    }
    return objects;
}

void KeyframeContainerProxy::DefineObject() {
    using namespace lumscripting;
    using Definition = definition::ScriptObjectDefinitionBaseT<KeyframeContainerProxy>;
    Definition::AddObjectFlag(0x10000);
    Definition::AddMethodItem("insertKeyframe", PropertyType<bool>(),
                              Parameters(ParameterType<int>("sample"), ParameterType<float>("value")),
                              &KeyframeContainerProxy::InsertKeyFrame, false, 0x100000, 0x10000,
                              "Create a keyframe at the specified position having the specified value.", nullptr);
    Definition::AddReadOnlyPropertyItem("splines", PropertyType<bool>(), &KeyframeContainerProxy::AreSplinesEnabled,
                                        false, 0x400000, 0x10000,
                                        "True if the keyframes use bezier splines for interpolation.", nullptr);
    Definition::AddReadOnlyPropertyItem("readOnly", PropertyType<bool>(), &KeyframeContainerProxy::ReadOnly, false,
                                        0x400000, 0x10000, "True if contained Keyframes are not editable (locked).",
                                        nullptr);
    Definition::AddReadOnlyPropertyItem(
        "keyframes", PropertyType<std::vector<boost::intrusive_ptr<AnonObject>>>(),
        &KeyframeContainerProxy::GetKeyframes, false, 0x400000, 0x10000,
        "A sorted copy of the constant keyframes in this keyframe container. Parameters on a keyframeare not meant for "
        "modification. If a keyframe needs to be changed consider creating a new keyframe.Each object provides the "
        "following properties; value - keyframe value; sample - sample position of the keyframe; hold - true if we're "
        "holding this value upuntil the next keyframe; select - true if the keyframe is selected in the ui",
        nullptr);
}

}  // namespace vts::dom
