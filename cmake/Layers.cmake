# Each layer is a static library with the name of its folder. The list begins with the lowest layer. Every layer links
# the one before it, so it can use all lower layers, but no higher ones. tests/system/LayerTest.cpp checks the includes.
set(MESHLO_LAYERS
  runtime platform bindings dsp graph settings audio vantic raster window
  hosting vst plugindb toolkit controls native modules editor plugin)

set(below "")
foreach(layer IN LISTS MESHLO_LAYERS)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/${layer}/*.cpp)
  # The plug-in's exported functions are compiled into the plug-in itself. From a static library, the linker would leave
  # them out, because nothing calls them.
  list(REMOVE_ITEM sources ${CMAKE_SOURCE_DIR}/src/plugin/Entry.cpp)
  add_library(${layer} STATIC ${sources})
  target_include_directories(${layer} PUBLIC ${CMAKE_SOURCE_DIR}/src)
  if(below)
    target_link_libraries(${layer} PUBLIC ${below})
  else()
    target_link_libraries(${layer} PUBLIC Threads::Threads ${CMAKE_DL_LIBS})
  endif()
  set(below ${layer})
endforeach()
find_package(PNG REQUIRED)
target_link_libraries(raster PUBLIC PNG::PNG)
# Both options let the compiler vectorize loops with square roots and comparisons. The results stay the same.
target_compile_options(raster PRIVATE -fno-math-errno -fno-trapping-math)

set_source_files_properties(src/platform/Version.cpp PROPERTIES COMPILE_DEFINITIONS "MESHLO_VERSION=\"${PROJECT_VERSION}\"")
