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

# What stands before the current folder's files in an #include: src/platform/os -> platform/os.
function(include_path out)
  file(RELATIVE_PATH path ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  string(REGEX REPLACE "^src/" "" path ${path})
  set(${out} ${path} PARENT_SCOPE)
endfunction()

# The target that a folder makes: src/platform/os -> platform_os.
function(layer_name out)
  include_path(path)
  string(REPLACE "/" "_" name ${path})
  set(${out} ${name} PARENT_SCOPE)
endfunction()

# An include folder that shows the compiler this folder's headers and no others,
# so that a file can only include from layers that its library links to. It ends in "src", because
# the names of the log's modules are what stands behind that in a file's path.
function(show_headers target)
  include_path(path)
  set(root ${CMAKE_BINARY_DIR}/include/${target}/src)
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

# Deals the sources out to a few files that include them, so that headers are read once for many.
# These files name no absolute path: another copy of the tree finds in the compiler's cache what
# they compile to.
function(compile_together out name)
  if(CORVEL_BATCH EQUAL 1)
    set(${out} ${ARGN} PARENT_SCOPE)
    return()
  endif()
  list(LENGTH ARGN count)
  math(EXPR batches "(${count} + ${CORVEL_BATCH} - 1) / ${CORVEL_BATCH}")
  include_path(path)
  set(next 0)
  foreach(source IN LISTS ARGN)
    cmake_path(GET source FILENAME file)
    string(APPEND batch_${next} "#include \"${path}/${file}\"\n")
    math(EXPR next "(${next} + 1) % ${batches}")
  endforeach()
  set(files "")
  foreach(number RANGE 1 ${batches})
    math(EXPR index "${number} - 1")
    set(file ${CMAKE_CURRENT_BINARY_DIR}/${name}_${number}.cc)
    file(CONFIGURE OUTPUT ${file} CONTENT "${batch_${index}}" @ONLY)
    list(APPEND files ${file})
  endforeach()
  set(${out} ${files} PARENT_SCOPE)
endfunction()

# Tests keep their compiled shaders out of the user's cache.
set(test_environment MESA_SHADER_CACHE_DIR=${CMAKE_BINARY_DIR}/shader_cache)
# In seconds. It ends what hangs, and nothing that is slow on a busy machine.
set(test_patience 300)

# Tests belong to the build with the sanitizers, all other programs to the optimised one. The other
# build makes them only for who asks, or for a test that starts them (add_dependencies).
if(CORVEL_SANITIZE)
  set(not_for_tests EXCLUDE_FROM_ALL)
else()
  set(only_for_tests EXCLUDE_FROM_ALL)
endif()

function(add_test_program name sources uses)
  compile_together(sources ${name} ${sources})
  add_executable(${name} ${only_for_tests} ${sources})
  target_link_libraries(${name} PRIVATE ${uses} testing)
endfunction()

# corvel_library(USES layers and packages... [PRIVATE packages that headers don't show...]
#                [TEST_USES what only the tests need...]
#                [ALONE sources whose packages are loaded only by programs that call them...])
# The library of the current folder, with its tests and benchmarks.
function(corvel_library)
  cmake_parse_arguments(arg "" "" "USES;PRIVATE;TEST_USES;ALONE" ${ARGN})
  layer_name(name)
  file(GLOB sources CONFIGURE_DEPENDS *.cc)
  file(GLOB tests CONFIGURE_DEPENDS *_test.cc)
  file(GLOB display_tests CONFIGURE_DEPENDS *_display_test.cc)
  file(GLOB benches CONFIGURE_DEPENDS *_bench.cc)
  file(GLOB mains CONFIGURE_DEPENDS *_main.cc)
  list(REMOVE_ITEM sources ${tests} ${benches} ${mains} "")
  list(REMOVE_ITEM tests ${display_tests} "")
  if(sources)
    list(TRANSFORM arg_ALONE PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/)
    list(REMOVE_ITEM sources ${arg_ALONE} "")
    compile_together(sources ${name} ${sources})
    add_library(${name} STATIC EXCLUDE_FROM_ALL ${sources} ${arg_ALONE})
    target_link_libraries(${name} PUBLIC fmt::fmt Threads::Threads ${arg_USES} PRIVATE ${arg_PRIVATE})
  else()
    add_library(${name} INTERFACE)
    target_link_libraries(${name} INTERFACE fmt::fmt Threads::Threads ${arg_USES})
  endif()
  show_headers(${name})

  if(tests)
    add_test_program(${name}_test "${tests}" "${name};${arg_TEST_USES}")
    gtest_discover_tests(${name}_test TEST_PREFIX ${name}. DISCOVERY_TIMEOUT 60
      PROPERTIES TIMEOUT ${test_patience} ENVIRONMENT "${test_environment}")
  endif()
  if(display_tests)
    add_test_program(${name}_display_test "${display_tests}" "${name};${arg_TEST_USES}")
    add_test(NAME ${name}.display
      COMMAND xvfb-run -a -s "-screen 0 1280x800x24 -noreset" $<TARGET_FILE:${name}_display_test>)
    set_tests_properties(${name}.display PROPERTIES TIMEOUT ${test_patience} COST 10
      ENVIRONMENT "${test_environment}")
  endif()
  if(benches)
    add_executable(${name}_bench ${not_for_tests} ${benches})
    target_link_libraries(${name}_bench PRIVATE ${name} benchmark::benchmark_main measuring ${arg_TEST_USES})
  endif()
endfunction()

# corvel_program(NAME SOURCES files... USES layers...)
function(corvel_program name)
  cmake_parse_arguments(arg "" "" "SOURCES;USES" ${ARGN})
  add_executable(${name} ${not_for_tests} ${arg_SOURCES})
  target_link_libraries(${name} PRIVATE fmt::fmt Threads::Threads ${arg_USES})
endfunction()
