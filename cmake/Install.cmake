# The library with its headers and format plug-ins, and the two ways to find them: find_package(vtbackend), which also
# brings vt_add_format_module, and pkg-config vtbackend.
include(CMakePackageConfigHelpers)

set(package ${CMAKE_INSTALL_LIBDIR}/cmake/vtbackend)

install(TARGETS vtbackend EXPORT vtbackend FILE_SET HEADERS)
install(TARGETS Wave_format LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR}/vtbackend/Plug-Ins/Ferro)
install(TARGETS try-module DESTINATION ${CMAKE_INSTALL_LIBDIR}/vtbackend)
install(TARGETS DiscFolder LIBRARY DESTINATION "${CMAKE_INSTALL_LIBDIR}/vtbackend/Disc Folder")
install(EXPORT vtbackend NAMESPACE vtbackend:: FILE vtbackendTargets.cmake DESTINATION ${package})

configure_package_config_file(cmake/vtbackendConfig.cmake.in vtbackendConfig.cmake INSTALL_DESTINATION ${package})
write_basic_package_version_file(vtbackendConfigVersion.cmake COMPATIBILITY SameMajorVersion)
file(RELATIVE_PATH prefix_from_pc /${CMAKE_INSTALL_LIBDIR}/pkgconfig /)
configure_file(cmake/vtbackend.pc.in vtbackend.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/vtbackendConfig.cmake ${PROJECT_BINARY_DIR}/vtbackendConfigVersion.cmake
              cmake/FormatModule.cmake
        DESTINATION ${package})
install(FILES ${PROJECT_BINARY_DIR}/vtbackend.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)

# Builds the examples against an installed copy, as an application would.
if(NOT VT_SANITIZER)
  add_test(NAME InstalledCopy COMMAND ${PROJECT_SOURCE_DIR}/tests/installed-copy.sh ${PROJECT_BINARY_DIR})
endif()
