# Tests/<Layer>/<Area>/ becomes the program <Area>Tests, and Benchmarks/<Layer>/<Name>.cpp the program <Name>Benchmark.

enable_testing()
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)
pkg_check_modules(InputTestLibraries REQUIRED IMPORTED_TARGET xtst)
include(GoogleTest)

brelk_precompiled_header(TestHeaders <gtest/gtest.h> <gmock/gmock.h>)
target_link_libraries(TestHeaders PRIVATE GTest::gmock)

add_library(TestMain OBJECT Tests/Main.cpp)
target_link_libraries(TestMain PUBLIC GTest::gmock)
target_precompile_headers(TestMain REUSE_FROM TestHeaders)
file(CREATE_LINK ${PROJECT_SOURCE_DIR} ${CMAKE_BINARY_DIR}/Repository SYMBOLIC)

# Under a sanitizer, the software driver needs many minutes for the shadows of a tessellated terrain.
set(testTimeout 600)
if(BRELK_SANITIZE)
    set(testTimeout 3600)
endif()

add_custom_target(Benchmarks)

# `below` is the layer whose fixtures this one sees as well.
function(brelk_layer_tests layer below)
    set(support ${layer}TestSupport)
    if(below)
        brelk_glob(fixtures Tests/${layer}/Support)
        set(below ${below}TestSupport)
    else()
        brelk_glob(fixtures Tests/Support Tests/${layer}/Support)
    endif()
    add_library(${support} STATIC ${fixtures} ${CMAKE_BINARY_DIR}/Empty.cpp)
    target_link_libraries(${support} PUBLIC Brelk${layer} ${below} GTest::gmock ${ARGN})
    target_precompile_headers(${support} REUSE_FROM TestHeaders)

    brelk_subfolders(areas Tests/${layer})
    list(REMOVE_ITEM areas Support)
    foreach(area IN LISTS areas)
        brelk_executable(${area}Tests Tests/${layer}/${area} ${support} TestMain)
        target_precompile_headers(${area}Tests REUSE_FROM TestHeaders)
        gtest_discover_tests(${area}Tests DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60 PROPERTIES TIMEOUT ${testTimeout})
    endforeach()

    brelk_glob(benchmarks Benchmarks/${layer})
    foreach(source IN LISTS benchmarks)
        cmake_path(GET source STEM name)
        brelk_executable(${name}Benchmark Benchmarks/${layer}/${name}.cpp ${support} benchmark::benchmark_main)
        target_precompile_headers(${name}Benchmark REUSE_FROM TestHeaders)
        add_dependencies(Benchmarks ${name}Benchmark)
    endforeach()
endfunction()

brelk_layer_tests(Base "" PkgConfig::ServiceLibraries)
brelk_layer_tests(Images Base PkgConfig::PluginLibraries)
brelk_layer_tests(GUI Images PkgConfig::InputTestLibraries)
brelk_layer_tests(Engine GUI PkgConfig::EngineLibraries)
brelk_layer_tests(Hub GUI)
add_dependencies(HubTestSupport LocalService)
add_dependencies(ProgramsTests Programs LocalRelease)
if(BRELK_SANITIZE) # each compiler has a runtime of its own
    target_compile_definitions(ProgramsTests PRIVATE GAME_COMPILER="${CMAKE_CXX_COMPILER}")
endif()
brelk_layer_tests(Editor Engine)

# The fuzz targets are replayed by FuzzTests in every build, and fuzzed by Fuzz in that of the preset "fuzz".
brelk_glob(fuzzTargets Tests/Fuzz/FuzzTarget.cpp Tests/Fuzz/Targets Tests/Engine/Loaders/Fixtures.cpp)
add_library(FuzzTargets OBJECT ${fuzzTargets})
target_link_libraries(FuzzTargets PUBLIC EngineTestSupport BrelkEditor BrelkHub)
target_precompile_headers(FuzzTargets REUSE_FROM TestHeaders)

brelk_executable(FuzzTests Tests/Fuzz/ReplayTests.cpp FuzzTargets TestMain)
target_precompile_headers(FuzzTests REUSE_FROM TestHeaders)
gtest_discover_tests(FuzzTests DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60 PROPERTIES TIMEOUT 300)

if(BRELK_SANITIZE MATCHES fuzzer)
    execute_process(COMMAND ${CMAKE_CXX_COMPILER} -print-file-name=libclang_rt.fuzzer_no_main-${CMAKE_SYSTEM_PROCESSOR}.a
        OUTPUT_VARIABLE libFuzzer OUTPUT_STRIP_TRAILING_WHITESPACE)
    brelk_executable(Fuzz Tests/Fuzz/Main.cpp FuzzTargets ${libFuzzer})
    target_sources(Fuzz PRIVATE Tests/Fuzz/Mutator.cpp)
endif()
