# What the library shows: the engine and the layers that its headers name. A program may bring its own copy of everything
# else, such as the templates of third parties, and whatever it calls by the same name, neither takes the other's.
function(vt_show_only target)
  set(script "{ global:\n")
  foreach(name ${ARGN})
    string(LENGTH ${name} length)
    # Functions; what belongs to virtual ones; variables inside functions
    foreach(prefix _ZN _ZNK _ZT[CISTV] _ZT[CISTV]N _ZT[hv]*_N _ZT[hv]*_NK _ZGVN _ZZN _ZZNK _ZGVZN _ZGVZNK)
      string(APPEND script "  ${prefix}${length}${name}*;\n")
    endforeach()
  endforeach()
  string(APPEND script "local: *; };\n")
  set(file ${CMAKE_CURRENT_BINARY_DIR}/${target}.symbols)
  file(CONFIGURE OUTPUT ${file} CONTENT "${script}" @ONLY)
  target_link_options(${target} PRIVATE -Wl,--version-script=${file} -Wl,-Bsymbolic-functions)
  set_property(TARGET ${target} APPEND PROPERTY LINK_DEPENDS ${file})
endfunction()
