# Compiler, warnings, sanitizers, compiler cache.

option(CORVEL_SANITIZE "With sanitizers; warnings are errors" OFF)
set(CORVEL_SANITIZERS address,undefined CACHE STRING "Which ones, as the compiler calls them")

# How many sources of a folder are compiled as one. Most of a compiler's time goes to headers, which
# it then reads once for all of them. But who changes a file waits for those beside it, so ./test takes
# each alone, unless the environment says otherwise.
if(DEFINED ENV{CORVEL_BATCH})
  set(CORVEL_BATCH $ENV{CORVEL_BATCH})
elseif(CORVEL_SANITIZE)
  set(CORVEL_BATCH 1)
else()
  set(CORVEL_BATCH 40)
endif()

set(CMAKE_CXX_STANDARD 23)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_CXX_SCAN_FOR_MODULES OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_LINK_DEPENDS_NO_SHARED ON)

find_program(CCACHE ccache)
if(CCACHE)
  foreach(language C CXX)
    set(CMAKE_${language}_COMPILER_LAUNCHER
      env CCACHE_SLOPPINESS=time_macros,include_file_mtime,include_file_ctime
      CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 ${CCACHE})
  endforeach()
endif()

if(CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
  add_compile_options(-Wall -Wextra -Wno-deprecated-declarations -Wno-missing-designated-field-initializers)
  add_link_options(-fuse-ld=lld)  # links in half of the time
else()
  # g++ 12 sees the last ones where there is nothing to see.
  add_compile_options(-Wall -Wextra -Wno-missing-field-initializers
    -Wno-maybe-uninitialized -Wno-array-bounds -Wno-stringop-overflow -Wno-restrict)
endif()
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -DNDEBUG")
# Compiled in half of the time that -Og takes; the tests run hardly longer.
set(CMAKE_CXX_FLAGS_DEBUG "-O0 -g1")

if(CORVEL_SANITIZE)
  add_compile_options(-Werror -fsanitize=${CORVEL_SANITIZERS} -fno-sanitize=null,object-size
    -fno-sanitize-recover=all)
  add_link_options(-fsanitize=${CORVEL_SANITIZERS})
endif()

find_package(Threads REQUIRED)
find_package(PkgConfig REQUIRED)
find_package(OpenSSL REQUIRED)
find_package(fmt REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)
