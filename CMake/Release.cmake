# The target LocalRelease lays out what the build made as a release channel, Channels/Local, for LocalService to serve.
# It is no part of the default build.

set(releasePrograms $<TARGET_FILE:RunScript>)
if(TARGET Editor)
    list(APPEND releasePrograms $<TARGET_FILE:Editor>)
endif()

add_custom_target(LocalRelease VERBATIM
    COMMAND ${CMAKE_COMMAND} -DSOURCE=${PROJECT_SOURCE_DIR} -DBUILD=${CMAKE_BINARY_DIR} "-DPROGRAMS=${releasePrograms}"
            -P ${PROJECT_SOURCE_DIR}/Tools/Setup/AssembleRelease.cmake
    COMMENT "Putting the local release together")
add_dependencies(LocalRelease SDK Data Plugins)
