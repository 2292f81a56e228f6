# How a folder becomes a library, its tests and its benchmarks.
#
# In every folder:
#   *_test.cc          tests, one program a folder: NAME_test
#   *_display_test.cc  tests that need a display: NAME_display_test, run under Xvfb
#   *_bench.cc         benchmarks, one program a folder: NAME_bench
#   *_main.cc          a program of its own, named by corvel_program
#   other .cc          the library
#   testing/           what tests share; a library of its own where it has more than headers
# New files are picked up by themselves.

# Adds these folders, in this order.
function(add_layers)
  foreach(folder IN LISTS ARGN)
    add_subdirectory(${folder})
  endforeach()
endfunction()

# The target that a folder makes: src/platform/os -> platform_os.
function(layer_name out)
  file(RELATIVE_PATH path ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  string(REGEX REPLACE "^src/" "" path ${path})
  string(REPLACE "/" "_" name ${path})
  set(${out} ${name} PARENT_SCOPE)
endfunction()

# An include folder that shows the compiler this folder's headers and no others,
# so that a file can only include from layers that its library links to.
function(show_headers target)
  file(RELATIVE_PATH path ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  string(REGEX REPLACE "^src/" "" path ${path})
  set(root ${CMAKE_BINARY_DIR}/include/${target})
  cmake_path(GET path PARENT_PATH parent)
  file(MAKE_DIRECTORY ${root}/${parent})
  file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR} ${root}/${path} SYMBOLIC)
  get_target_property(type ${target} TYPE)
  if(type STREQUAL "INTERFACE_LIBRARY")
    target_include_directories(${target} INTERFACE ${root})
  else()
    target_include_directories(${target} PUBLIC ${root})
  endif()
endfunction()

function(reuse_pch target which)
  if(CORVEL_PCH)
    target_precompile_headers(${target} REUSE_FROM ${which})
    # The header was compiled with fmt's definitions: every user needs the same.
    target_link_libraries(${target} PRIVATE fmt::fmt)
  endif()
endfunction()

# Tests keep their compiled shaders out of the user's cache.
set(test_environment MESA_SHADER_CACHE_DIR=${CMAKE_BINARY_DIR}/shader_cache)

function(add_test_program name sources uses)
  add_executable(${name} ${sources})
  target_link_libraries(${name} PRIVATE ${uses} testing)
  reuse_pch(${name} pch_test)
endfunction()

# corvel_library(USES layers and packages... [PRIVATE packages that headers don't show...]
#                [TEST_USES what only the tests need...])
# The library of the current folder, with its tests and benchmarks.
function(corvel_library)
  cmake_parse_arguments(arg "" "" "USES;PRIVATE;TEST_USES" ${ARGN})
  layer_name(name)
  file(GLOB sources CONFIGURE_DEPENDS *.cc)
  file(GLOB tests CONFIGURE_DEPENDS *_test.cc)
  file(GLOB display_tests CONFIGURE_DEPENDS *_display_test.cc)
  file(GLOB benches CONFIGURE_DEPENDS *_bench.cc)
  file(GLOB mains CONFIGURE_DEPENDS *_main.cc)
  list(REMOVE_ITEM sources ${tests} ${benches} ${mains} "")
  list(REMOVE_ITEM tests ${display_tests} "")
  if(sources)
    add_library(${name} STATIC ${sources})
    target_link_libraries(${name} PUBLIC fmt::fmt Threads::Threads ${arg_USES} PRIVATE ${arg_PRIVATE})
    reuse_pch(${name} pch_code)
  else()
    add_library(${name} INTERFACE)
    target_link_libraries(${name} INTERFACE fmt::fmt Threads::Threads ${arg_USES})
  endif()
  show_headers(${name})

  if(tests)
    add_test_program(${name}_test "${tests}" "${name};${arg_TEST_USES}")
    gtest_discover_tests(${name}_test TEST_PREFIX ${name}. DISCOVERY_TIMEOUT 60
      PROPERTIES TIMEOUT 120 ENVIRONMENT "${test_environment}")
  endif()
  if(display_tests)
    add_test_program(${name}_display_test "${display_tests}" "${name};${arg_TEST_USES}")
    add_test(NAME ${name}.display
      COMMAND xvfb-run -a -s "-screen 0 1280x800x24 -noreset" $<TARGET_FILE:${name}_display_test>)
    set_tests_properties(${name}.display PROPERTIES TIMEOUT 300 ENVIRONMENT "${test_environment}")
  endif()
  if(benches)
    add_executable(${name}_bench ${benches})
    target_link_libraries(${name}_bench PRIVATE ${name} benchmark::benchmark_main measuring ${arg_TEST_USES})
    reuse_pch(${name}_bench pch_code)
  endif()
endfunction()

# corvel_program(NAME SOURCES files... USES layers...)
function(corvel_program name)
  cmake_parse_arguments(arg "" "" "SOURCES;USES" ${ARGN})
  add_executable(${name} ${arg_SOURCES})
  target_link_libraries(${name} PRIVATE fmt::fmt Threads::Threads ${arg_USES})
  reuse_pch(${name} pch_code)
endfunction()
