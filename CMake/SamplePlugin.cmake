# The plug-in that the tests load. It stays out of bin/Plugins, where programs would pick it up.
add_library(SamplePlugin MODULE Tests/SamplePlugin/SamplePlugin.cpp)
set_target_properties(SamplePlugin PROPERTIES PREFIX "" LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/TestPlugins)
cmake_language(DEFER CALL add_dependencies FilesTests SamplePlugin)
cmake_language(DEFER CALL add_dependencies LoadersTests SamplePlugin)
cmake_language(DEFER CALL add_dependencies MaterialsTests SamplePlugin)
