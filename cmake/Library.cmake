# The library: all sources below src/.

file(GLOB_RECURSE SXL_SOURCES CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/*.cpp)
if(NOT SXL_SOURCES)
  file(WRITE ${CMAKE_BINARY_DIR}/none.cpp "")
  set(SXL_SOURCES ${CMAKE_BINARY_DIR}/none.cpp)
endif()

set(ZLIB_USE_STATIC_LIBS ${WIN32})
find_package(ZLIB REQUIRED)

add_library(sxl_objects OBJECT ${SXL_SOURCES})
target_include_directories(sxl_objects PUBLIC ${CMAKE_SOURCE_DIR}/src)
target_compile_definitions(sxl_objects PRIVATE SXL_BUILD)
target_compile_options(sxl_objects PRIVATE -fno-exceptions -fno-semantic-interposition)
target_link_libraries(sxl_objects PRIVATE sxl_warnings third_party ZLIB::ZLIB)

sxl_precompile(sxl_objects <algorithm> <array> <bit> <cmath> <cstdint> <cstring> <iterator> <limits> <memory>
               <numbers> <numeric> <span> <type_traits> <utility>)

# The platform layer alone may catch what the standard library throws.
set(SXL_PLATFORM ${SXL_SOURCES})
list(FILTER SXL_PLATFORM INCLUDE REGEX "/src/Platform/")
set_source_files_properties(${SXL_PLATFORM} PROPERTIES COMPILE_OPTIONS -fexceptions SKIP_PRECOMPILE_HEADERS ON)

# Its WIDEST_LOOPS gain from registers of 512 bits, which the compiler otherwise avoids.
set_source_files_properties(${CMAKE_SOURCE_DIR}/src/Polygonizing/Joining/MapLookUp.cpp
                            PROPERTIES COMPILE_OPTIONS -mprefer-vector-width=512 SKIP_PRECOMPILE_HEADERS ON)

add_library(SxlLib SHARED $<FILTER:$<TARGET_OBJECTS:sxl_objects>,EXCLUDE,gch$>) # not the precompiled headers
target_include_directories(SxlLib INTERFACE ${CMAKE_SOURCE_DIR}/src)
target_link_libraries(SxlLib PRIVATE third_party ZLIB::ZLIB)
if(WIN32)
  set_target_properties(SxlLib PROPERTIES PREFIX "")
else()
  target_link_options(SxlLib PRIVATE -Wl,--no-undefined -Wl,-Bsymbolic-functions -Wl,--exclude-libs,ALL)
endif()

# SxlLib.h for hosts, made from the public headers.
file(GLOB_RECURSE SXL_HEADERS CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/*.h)
file(GLOB SXL_SETTING_TABLES CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/InfoManage/Definitions/*.cpp
     ${CMAKE_SOURCE_DIR}/src/ElementTree/*.cpp ${CMAKE_SOURCE_DIR}/src/TaskManage/*.cpp
     ${CMAKE_SOURCE_DIR}/src/Jobs/*.cpp)
set(SXL_HOST_HEADER ${CMAKE_SOURCE_DIR}/cmake/host-header.pl ${CMAKE_SOURCE_DIR}/cmake/host-header.txt
                    ${CMAKE_SOURCE_DIR}/cmake/setting-texts.pl ${SXL_SETTING_TABLES})
add_custom_command(
  OUTPUT ${CMAKE_BINARY_DIR}/SxlLib.h
  COMMAND perl ${CMAKE_SOURCE_DIR}/cmake/host-header.pl ${CMAKE_SOURCE_DIR}/src ${CMAKE_BINARY_DIR}/SxlLib.h
          ${CMAKE_CXX_COMPILER} -std=c++20
  DEPENDS ${SXL_HEADERS} ${SXL_HOST_HEADER}
  COMMENT "Writing SxlLib.h" VERBATIM)
add_custom_target(host_header ALL DEPENDS ${CMAKE_BINARY_DIR}/SxlLib.h)

# What a host links with: the library and that one header.
add_library(sxl_host INTERFACE)
target_include_directories(sxl_host INTERFACE ${CMAKE_BINARY_DIR})
target_link_libraries(sxl_host INTERFACE $<TARGET_LINKER_FILE:SxlLib>)
add_dependencies(sxl_host host_header SxlLib)
