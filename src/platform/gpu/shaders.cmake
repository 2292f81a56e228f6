# gpu_shaders(NAMESPACE namespace RECORDS header SOURCES files.hlsl...)
# Compiles the shaders of the current folder into "compiled_shaders.h", which its
# library, and nobody else, can include. RECORDS names the header with the
# records that the shaders read; compile_shaders.py tells more.
set(GPU_SHADER_COMPILER ${CMAKE_CURRENT_LIST_DIR}/compile_shaders.py CACHE INTERNAL "")

function(gpu_shaders)
  cmake_parse_arguments(arg "" "NAMESPACE;RECORDS" "SOURCES" ${ARGN})
  layer_name(library)
  list(TRANSFORM arg_SOURCES PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/)
  set(output ${CMAKE_CURRENT_BINARY_DIR}/shaders/compiled_shaders.h)
  add_custom_command(
    OUTPUT ${output}
    COMMAND ${CMAKE_COMMAND} -E make_directory ${CMAKE_CURRENT_BINARY_DIR}/shaders
    COMMAND python3 ${GPU_SHADER_COMPILER} ${CMAKE_SOURCE_DIR}/src ${arg_NAMESPACE}
      ${arg_RECORDS} ${output} ${arg_SOURCES}
    DEPENDS ${GPU_SHADER_COMPILER} ${CMAKE_SOURCE_DIR}/src/${arg_RECORDS} ${arg_SOURCES}
    COMMENT "Compiling the shaders of ${library}" VERBATIM)
  target_sources(${library} PRIVATE ${output})
  target_include_directories(${library} PRIVATE ${CMAKE_CURRENT_BINARY_DIR}/shaders)
endfunction()
