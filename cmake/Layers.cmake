# One static library per layer, named after its folder, from the bottom up. Each links the one below it, so a
# layer sees all that stand below it and nothing above. tests/system/LayerTest.cpp checks the includes.
set(MESHLO_LAYERS
  runtime platform dsp settings window raster audio toolkit controls
  core/interface core/graph hosting vst plugindb editor core/shell)

set(below "")
foreach(folder IN LISTS MESHLO_LAYERS)
  string(REPLACE "/" "-" layer ${folder})
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/${folder}/*.cpp ${CMAKE_SOURCE_DIR}/src/${folder}/*/*.cpp)
  if(sources)
    add_library(${layer} STATIC ${sources})
    set(scope PUBLIC)
  else()
    add_library(${layer} INTERFACE)
    set(scope INTERFACE)
  endif()
  target_include_directories(${layer} ${scope} ${CMAKE_SOURCE_DIR}/src)
  if(below)
    target_link_libraries(${layer} ${scope} ${below})
  else()
    target_link_libraries(${layer} ${scope} Threads::Threads ${CMAKE_DL_LIBS})
  endif()
  set(below ${layer})
endforeach()
find_package(ZLIB REQUIRED)
target_link_libraries(raster PUBLIC ZLIB::ZLIB)
# Without these two, loops with square roots and comparisons have no vector form. No result changes.
target_compile_options(raster PRIVATE -fno-math-errno -fno-trapping-math)

set_source_files_properties(src/platform/Version.cpp PROPERTIES COMPILE_DEFINITIONS "MESHLO_VERSION=\"${PROJECT_VERSION}\"")
