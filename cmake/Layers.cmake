# One static library per layer, named after its folder, from the bottom up. Each links the one below it, so a
# layer sees all that stand below it and nothing above. tests/system/LayerTest.cpp checks the includes.
set(MESHLO_LAYERS
  runtime platform bindings dsp graph settings audio raster window toolkit controls
  vantic hosting vst plugindb modules editor plugin)

set(below "")
foreach(layer IN LISTS MESHLO_LAYERS)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/${layer}/*.cpp)
  # The library's entries: built into the plug-in itself, since a linker leaves out what nobody calls.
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
# Without these two, loops with square roots and comparisons have no vector form. No result changes.
target_compile_options(raster PRIVATE -fno-math-errno -fno-trapping-math)

set_source_files_properties(src/platform/Version.cpp PROPERTIES COMPILE_DEFINITIONS "MESHLO_VERSION=\"${PROJECT_VERSION}\"")
