set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_BUILD_RPATH_USE_ORIGIN ON)
set(CMAKE_OPTIMIZE_DEPENDENCIES ON)

if(NOT CMAKE_BUILD_TYPE)
  set(CMAKE_BUILD_TYPE Release CACHE STRING "" FORCE)
endif()
# The optimiser of g++ 12 sees copies out of bounds inside std::string that cannot happen.
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -g1 -DNDEBUG -Wno-array-bounds")
# Our assertions hold here, and those of the standard library: every index, every optional.
set(CMAKE_CXX_FLAGS_SANITIZE "-O1 -g1 -D_GLIBCXX_ASSERTIONS -Wno-array-bounds")

if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
  add_compile_options(-Wall -Wextra -Werror -Wno-missing-field-initializers)
  # Where files are compiled together, a class with members of a file's own types looks like one of a header.
  add_compile_options(-Wno-subobject-linkage)
  # g++ 12 reports overlaps and overflows inside std::string and std::vector that cannot happen.
  add_compile_options(-Wno-restrict -Wno-maybe-uninitialized -Wno-stringop-overflow -Wno-stringop-overread -Wno-free-nonheap-object)
else()
  # A template's function overrides one of some of its bases.
  add_compile_options(-Wno-inconsistent-missing-override)
endif()
# A dropped HRESULT stops every compiler.
add_compile_options(-Werror=unused-result)
# Calls within a library stay direct and may be inlined.
add_compile_options(-fno-semantic-interposition -fvisibility-inlines-hidden)
string(APPEND CMAKE_SHARED_LINKER_FLAGS_RELEASE " -Wl,-Bsymbolic-functions")

if(ORVANE_SANITIZE)
  add_compile_options(-fsanitize=address,undefined,float-cast-overflow,fuzzer-no-link -fno-sanitize-recover=all)
  add_compile_options(-fsanitize-ignorelist=${PROJECT_SOURCE_DIR}/fuzz/ignored.txt -fno-omit-frame-pointer)
  add_link_options(-fsanitize=address,undefined)
elseif(ORVANE_SANITIZE_THREADS)
  add_compile_options(-fsanitize=thread)
  add_link_options(-fsanitize=thread)
else()
  # A function that is declared but missing fails the build, not a request.
  add_link_options(-Wl,--no-undefined)
endif()

find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER env
      CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime ${CCACHE})
endif()

find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()

# Only headers that never change: one of ours here would rebuild everything with each edit.
set(standard_headers
    <algorithm> <array> <atomic> <charconv> <chrono> <cmath> <cstdint> <cstring> <filesystem> <functional> <map> <memory>
    <mutex> <optional> <set> <span> <string> <string_view> <unordered_map> <unordered_set> <utility> <variant> <vector>)
