# Puts the software Vulkan driver that set-up has unpacked beside the programs, which turn to it where no GPU will do. A
# system whose own driver is recent enough needs no other.

set(softwareDriver ${PROJECT_SOURCE_DIR}/.deps/usr/lib/x86_64-linux-gnu/libvulkan_lvp.so)
if(EXISTS ${softwareDriver})
    set(driverFolder ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/Drivers)
    file(CONFIGURE OUTPUT ${driverFolder}/Software.json CONTENT
        [[{"file_format_version": "1.0.0", "ICD": {"library_path": "./libvulkan_lvp.so", "api_version": "1.3.0"}}]])
    add_custom_command(OUTPUT ${driverFolder}/libvulkan_lvp.so DEPENDS ${softwareDriver} VERBATIM
        COMMAND ${CMAKE_COMMAND} -E copy ${softwareDriver} ${driverFolder}/libvulkan_lvp.so)
    add_custom_target(SoftwareDriver DEPENDS ${driverFolder}/libvulkan_lvp.so)
    add_dependencies(Data SoftwareDriver)
endif()
