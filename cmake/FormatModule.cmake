# Adds the format plug-in NAME.ferro, made of the sources given after its name: the target NAME_format. It needs nothing
# but vtbackend/plugin/ferro.h, and must not link the engine. It shows its entry point and nothing else, so that it gets
# along with whatever the program has loaded, and lies where a program in the same folder finds it. What is called and
# missing shows when it is built.
function(vt_add_format_module name)
  add_library(${name}_format MODULE ${ARGN})
  target_compile_features(${name}_format PRIVATE cxx_std_17)
  target_include_directories(${name}_format PRIVATE
    $<TARGET_PROPERTY:vtbackend::vtbackend,INTERFACE_INCLUDE_DIRECTORIES>)
  target_link_options(${name}_format PRIVATE -Wl,--exclude-libs,ALL -Wl,-z,defs)
  set_target_properties(${name}_format PROPERTIES
    OUTPUT_NAME ${name} PREFIX "" SUFFIX .ferro CXX_VISIBILITY_PRESET hidden VISIBILITY_INLINES_HIDDEN ON
    LIBRARY_OUTPUT_DIRECTORY ${CMAKE_CURRENT_BINARY_DIR}/Plug-Ins/Ferro)
endfunction()
