/*
 * A static object enters "VtBackend" among vidavad's initialisers while statics are constructed,
 * so nobody has to call in here.
 */
#include "vidavad/System.h"

namespace vtb {

namespace {

constexpr std::uint32_t kContextFlags = 4;
constexpr std::size_t kDependencies = 16;

const vidavad::utility::InitializerRegistrar sRegistrar("VtBackend", kContextFlags, {}, {}, {},
                                                        std::vector<vidavad::UTF8String>(kDependencies));

}  // namespace

}  // namespace vtb
