# Compiler settings shared by every target, and the two helpers with which a folder adds its code.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
if(NOT CMAKE_BUILD_TYPE)
  set(CMAKE_BUILD_TYPE RelWithDebInfo)
endif()

option(VT_WERROR "Treat compiler warnings as errors" OFF)
set(VT_SANITIZER "" CACHE STRING "Sanitizers of the whole build: empty, 'address,undefined' or 'thread'")

# Set so that a file compiled in one checkout is found again in every other, and preprocessed once instead of twice.
find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_DEPEND=1 ${CCACHE})
endif()

find_package(Threads REQUIRED)
find_package(Boost 1.81 REQUIRED COMPONENTS thread)
find_package(GTest REQUIRED)
include(GoogleTest)

# Results are the same on every machine: no contraction into fused operations, NaN tests kept.
add_compile_options(-Wall -Wextra -Wno-unused-parameter -ffp-contract=off
                    $<$<CXX_COMPILER_ID:GNU>:-fno-gnu-unique> "$<$<CXX_COMPILER_ID:Clang>:-Wno-overloaded-virtual;-Wthread-safety>")
if(CMAKE_CXX_FLAGS MATCHES "-march=")
  add_compile_definitions(HWY_WANT_AVX3_DL)  # else Highway refuses the newest processors
endif()
# Boost's own headers use its old placeholders, which would warn in every file.
add_compile_definitions(BOOST_BIND_GLOBAL_PLACEHOLDERS)
if(VT_WERROR AND NOT VT_SANITIZER)  # a sanitizer's own code leads the compiler to false warnings
  add_compile_options(-Werror)
endif()
if(VT_SANITIZER)
  add_compile_options(-fsanitize=${VT_SANITIZER} -fno-omit-frame-pointer -fno-sanitize-recover=all)
  add_link_options(-fsanitize=${VT_SANITIZER})
endif()

# Adds the sources of one folder, and of those below it, to the library; its *.test.cpp files become one test program.
function(vt_add_folder name)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/${name}/*.cpp)
  set(tests ${sources})
  list(FILTER sources EXCLUDE REGEX "\\.test\\.cpp$")
  list(FILTER tests INCLUDE REGEX "\\.test\\.cpp$")
  target_sources(vtbackend PRIVATE ${sources})
  if(tests)
    vt_add_tests(${name}_tests ${tests})
  endif()
endfunction()

# A test program over the library and the helpers in tests/support. Suites whose names contain "Threads" also run
# under the thread sanitizer.
function(vt_add_tests target)
  string(REPLACE "/" "_" target ${target})
  add_executable(${target} ${ARGN})
  target_link_libraries(${target} PRIVATE vtbackend test_support)
  # Both limits are for tests that hang: a busy machine may be many times slower than usual.
  gtest_discover_tests(${target} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 120 PROPERTIES TIMEOUT 600)
endfunction()
