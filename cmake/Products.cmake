# Adds a library of the product or of the host's bundle. NAME is its file name without the extension, and FOLDER the
# folder in which it is built.
function(meshlo_module target)
  cmake_parse_arguments(arg "" "NAME;FOLDER;SUFFIX" "SOURCES;LINK" ${ARGN})
  if(NOT DEFINED arg_SUFFIX)
    set(arg_SUFFIX .dylib)
  endif()
  add_library(${target} MODULE ${arg_SOURCES})
  set_target_properties(${target} PROPERTIES
    PREFIX "" OUTPUT_NAME ${arg_NAME} SUFFIX "${arg_SUFFIX}" LIBRARY_OUTPUT_DIRECTORY ${arg_FOLDER})
  target_include_directories(${target} PRIVATE ${CMAKE_SOURCE_DIR}/src ${CMAKE_SOURCE_DIR}/libs ${CMAKE_SOURCE_DIR}/orvane)
  target_link_libraries(${target} PRIVATE ${arg_LINK})
  # Export only functions with C names, and none that come from templates of the C++ library.
  target_link_options(${target} PRIVATE -Wl,--exclude-libs,ALL -Wl,--version-script=${CMAKE_SOURCE_DIR}/cmake/exports.map)
  if(MESHLO_SANITIZE)
    # Keep the library loaded, so that reports of the sanitizers contain its function names.
    target_link_options(${target} PRIVATE -Wl,-z,nodelete)
  else()
    target_link_options(${target} PRIVATE -Wl,--no-undefined)
  endif()
endfunction()

# Adds each subfolder of `place` that contains a CMakeLists.txt. `target` builds all of them.
function(meshlo_folders target place)
  add_custom_target(${target})
  file(GLOB lists CONFIGURE_DEPENDS ${place}/*/CMakeLists.txt)
  foreach(list IN LISTS lists)
    get_filename_component(folder ${list} DIRECTORY)
    add_subdirectory(${folder})
    get_property(targets DIRECTORY ${folder} PROPERTY BUILDSYSTEM_TARGETS)
    add_dependencies(${target} ${targets})
  endforeach()
endfunction()

meshlo_module(meshlo NAME Meshlo_x64 FOLDER ${MESHLO_PLUGINS_DIR}/Effects/Meshlo
  SOURCES ${CMAKE_SOURCE_DIR}/src/plugin/Entry.cpp LINK plugin)

# The plug-in's scanner starts this program, and looks for it in the plug-in's folder.
add_executable(plugin-check ${CMAKE_SOURCE_DIR}/src/plugindb/PluginCheckMain.cpp)
target_link_libraries(plugin-check PRIVATE plugindb)
set_target_properties(plugin-check PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${MESHLO_PLUGINS_DIR}/Effects/Meshlo)
