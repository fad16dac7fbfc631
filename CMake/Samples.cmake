# DocumentsTests compiles and runs the C++ samples of Docs/. Those of Scene.md, one after another, are Samples/Scene.inc.

file(GLOB pages CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/Docs/*.md)
file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/Samples)
set(sampleFiles "")
foreach(page IN LISTS pages)
    cmake_path(GET page STEM name)
    set(output ${CMAKE_BINARY_DIR}/Samples/${name}.inc)
    add_custom_command(OUTPUT ${output} DEPENDS ${PROJECT_SOURCE_DIR}/${page} CMake/ExtractSamples.awk VERBATIM
        COMMAND awk -v page=${page} -v out=${output} -f ${PROJECT_SOURCE_DIR}/CMake/ExtractSamples.awk
                ${PROJECT_SOURCE_DIR}/${page})
    list(APPEND sampleFiles ${output})
endforeach()
add_custom_target(Samples DEPENDS ${sampleFiles})
cmake_language(DEFER CALL add_dependencies DocumentsTests Samples)
cmake_language(DEFER CALL target_include_directories DocumentsTests PRIVATE ${CMAKE_BINARY_DIR})
