# Adds a layer: a static library with the name of its folder. After the folder come the layers that it uses. It can also
# use everything that these use. tests/system/LayerTest.cpp checks the includes.
function(meshlo_layer folder)
  get_filename_component(layer ${folder} NAME)
  get_filename_component(parent ${folder} DIRECTORY)
  foreach(used IN LISTS ARGN)
    if(NOT TARGET ${used})
      message(FATAL_ERROR "The layer \"${layer}\" uses \"${used}\", which must be added before it.")
    endif()
  endforeach()
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${folder}/*.cpp)
  # Products.cmake compiles these files into the plug-in and into plugin-check.
  list(FILTER sources EXCLUDE REGEX "/(plugin/Entry|plugindb/PluginCheckMain)\\.cpp$")
  add_library(${layer} STATIC ${sources})
  target_include_directories(${layer} PUBLIC ${CMAKE_SOURCE_DIR}/${parent})
  target_link_libraries(${layer} PUBLIC ${ARGN})
  list(JOIN ARGN " " uses)
  set(MESHLO_LAYERS ${MESHLO_LAYERS} "${layer} ${uses}" PARENT_SCOPE)
endfunction()

meshlo_layer(libs/runtime)
meshlo_layer(libs/platform runtime)
meshlo_layer(libs/bindings platform)
meshlo_layer(libs/settings bindings)
meshlo_layer(libs/dsp bindings)
meshlo_layer(libs/audio dsp settings)
meshlo_layer(libs/raster bindings)
meshlo_layer(libs/window raster)
meshlo_layer(libs/toolkit window dsp settings)
meshlo_layer(libs/controls toolkit audio)

meshlo_layer(src/graph dsp)
meshlo_layer(src/vantic bindings)
meshlo_layer(src/hosting vantic audio window)
meshlo_layer(src/vst hosting)
meshlo_layer(src/plugindb vst)
meshlo_layer(src/modules hosting graph controls)
meshlo_layer(src/editor modules)
meshlo_layer(src/native vantic toolkit)
meshlo_layer(src/plugin editor native plugindb)

target_link_libraries(runtime PUBLIC Threads::Threads ${CMAKE_DL_LIBS})
find_package(PNG REQUIRED)
target_link_libraries(raster PUBLIC PNG::PNG)
# Both options let the compiler vectorize loops with square roots and comparisons. The results stay the same.
target_compile_options(raster PRIVATE -fno-math-errno -fno-trapping-math)

set_source_files_properties(libs/platform/Version.cpp PROPERTIES
  COMPILE_DEFINITIONS "MESHLO_VERSION=\"${PROJECT_VERSION}\"")
