# Compiler, cache and linker settings for every target.

# Paths inside the objects are relative to the source tree: trees at different places share the cache,
# and messages and debuggers name src/Folder/File.cpp.
file(RELATIVE_PATH SXL_UP ${CMAKE_BINARY_DIR} ${CMAKE_SOURCE_DIR})
add_compile_options(
  -march=x86-64-v2 -ffp-contract=off -fno-math-errno -g1
  -ffile-prefix-map=${CMAKE_SOURCE_DIR}/= -ffile-prefix-map=${SXL_UP}=
  -ffile-prefix-map=${CMAKE_BINARY_DIR}=.)

find_program(SXL_CCACHE ccache)
if(SXL_CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER
      /usr/bin/env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
      CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_PCH_EXTSUM=1 ${SXL_CCACHE})
endif()

# Half of the time that a source takes is the standard library's. Its headers are compiled once for a target.
# ccache knows them by the text beside them, which is the same in all trees that build alike.
function(sxl_precompile TARGET)
  target_precompile_headers(${TARGET} PRIVATE ${ARGN})
  string(SHA256 SUM "${CMAKE_CXX_COMPILER} ${CMAKE_CXX_COMPILER_VERSION} ${CMAKE_CXX_FLAGS_RELEASE} ${SXL_SANITIZE} ${ARGN}")
  file(WRITE ${CMAKE_CURRENT_BINARY_DIR}/CMakeFiles/${TARGET}.dir/cmake_pch.hxx.gch.sum ${SUM})
endfunction()

if(SXL_SANITIZE)
  add_compile_options(-fsanitize=${SXL_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${SXL_SANITIZE})
endif()

if(NOT WIN32)
  find_program(SXL_MOLD mold)
  if(SXL_MOLD)
    add_link_options(-fuse-ld=mold)
  endif()
endif()

# Warnings for our own sources; third-party code goes without.
add_library(sxl_warnings INTERFACE)
target_compile_options(sxl_warnings INTERFACE
  -Wall -Wextra -Werror -Wvla -Wlogical-op -Wduplicated-cond
  -Wno-missing-field-initializers -Wno-unused-parameter)
if(SXL_SANITIZE)
  # The instrumented code misleads the flow analysis behind these.
  target_compile_options(sxl_warnings INTERFACE
    -Wno-maybe-uninitialized -Wno-array-bounds -Wno-stringop-overflow -Wno-stringop-overread)
endif()
