# The editor's Help menu opens the documentation beside the program.

file(GLOB_RECURSE docFiles CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/Docs/*)
foreach(file IN LISTS docFiles)
    add_custom_command(OUTPUT ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/${file} DEPENDS ${PROJECT_SOURCE_DIR}/${file} VERBATIM
        COMMAND ${CMAKE_COMMAND} -E copy ${PROJECT_SOURCE_DIR}/${file} ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/${file})
endforeach()
list(TRANSFORM docFiles PREPEND ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/)
add_custom_target(Docs DEPENDS ${docFiles})
add_dependencies(Data Docs)
