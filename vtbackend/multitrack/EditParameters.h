#pragma once

#include "vtbackend/multitrack/ComponentSlotHost.h"

#include <boost/signals2.hpp>

#include <cstdint>
#include <utility>
#include <vector>

namespace vtb {

/// The component parameters that a track or a clip offers for editing, in display order. An entry may stand in it more
/// than once. Its signal is raised after each change made here, also when there was nothing to change. Copies and
/// assignments carry the entries only.
///
/// Belongs to its owner's thread.
class EditParameters {
public:
    using Parameter = std::pair<ComponentSlot, std::uint32_t>;  ///< with the parameter's index in the component
    using Parameters = std::vector<Parameter>;
    using ChangedSignal = boost::signals2::signal<void()>;

    EditParameters();  ///< offers the volume
    EditParameters(const EditParameters& inOther);
    EditParameters& operator=(const EditParameters& inOther);
    virtual ~EditParameters() = default;
    bool operator==(const EditParameters& inOther) const { return mParameters == inOther.mParameters; }

    void AddParameter(const Parameter& inParameter);
    void AddParameters(const Parameters& inParameters);
    /// The first equal entry.
    void RemoveParameter(const Parameter& inParameter);
    /// For each one the first equal entry.
    void RemoveParameters(const Parameters& inParameters);
    /// All of the slot.
    void RemoveParameters(ComponentSlot inSlot);
    void ClearParameters();
    bool HasParameter(const Parameter& inParameter) const;

    Parameters::const_iterator ParameterBegin() const { return mParameters.begin(); }
    Parameters::const_iterator ParameterEnd() const { return mParameters.end(); }
    Parameters::const_reverse_iterator ParameterRBegin() const { return mParameters.rbegin(); }
    Parameters::const_reverse_iterator ParameterREnd() const { return mParameters.rend(); }

    /// Raises nothing.
    void Swap(EditParameters& ioOther) { mParameters.swap(ioOther.mParameters); }
    boost::signals2::connection ConnectChanged(const ChangedSignal::slot_type& inSlot);

private:
    void RemoveFirst(const Parameter& inParameter);

    Parameters mParameters;
    ChangedSignal mChanged;
};

}  // namespace vtb
