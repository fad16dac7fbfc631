# Generates the environment maps that light previews and examples.

add_executable(NeutralEnvironment Tools/NeutralEnvironment/Main.cpp)
target_compile_options(NeutralEnvironment PRIVATE -O2 -fno-sanitize=all)
set_target_properties(NeutralEnvironment PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/Generators)

set(neutralFolder ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/Materials/Environment/neutral)
add_custom_command(OUTPUT ${neutralFolder}/specular.dds ${neutralFolder}/diffuse.dds
    COMMAND NeutralEnvironment ${neutralFolder} DEPENDS NeutralEnvironment VERBATIM)
add_custom_target(EnvironmentMaps DEPENDS ${neutralFolder}/specular.dds ${neutralFolder}/diffuse.dds)
add_dependencies(Data EnvironmentMaps)
