# CMake functions for rooms, tests and benchmarks. Each folder in src/ is a room: a static library that lists
# the rooms it uses. Its tests are in the folder with the same name in tests/.

add_library(kq_options INTERFACE)
target_compile_options(kq_options INTERFACE -Wall -Wextra -Wshadow -Wno-missing-field-initializers
    -Wno-gnu-statement-expression -Wno-missing-designated-field-initializers)
target_include_directories(kq_options INTERFACE ${CMAKE_SOURCE_DIR}/src)

set(KQ_DEBUG_INFO 1 CACHE STRING "What debuggers see: 1 = functions and lines, 2 = variables, too")
set(CMAKE_CXX_FLAGS_RELWITHDEBINFO "")  # removes CMake's default flags, because this file sets all flags
set(CMAKE_C_FLAGS_RELWITHDEBINFO "")
if(KQ_BUILD STREQUAL "release")
    add_compile_options(-O2 -g${KQ_DEBUG_INFO} -DNDEBUG)
elseif(KQ_BUILD STREQUAL "check")
    add_compile_options(-O0 -g${KQ_DEBUG_INFO} -D_GLIBCXX_ASSERTIONS -fsanitize=address,undefined
        -fno-sanitize-recover=undefined -fno-omit-frame-pointer)
    add_link_options(-fsanitize=address,undefined)
elseif(KQ_BUILD STREQUAL "thread")
    add_compile_options(-O0 -g${KQ_DEBUG_INFO} -fsanitize=thread)
    add_link_options(-fsanitize=thread)
else()
    message(FATAL_ERROR "KQ_BUILD is release, check or thread, not '${KQ_BUILD}'")
endif()

# Precompiled headers: the headers that nearly every file includes are compiled only once.
# -fpch-codegen: the inline functions of these headers are compiled only once, too. --gc-sections then removes
# the unused ones from each program.
# -fno-pch-timestamp: the result contains no timestamps, so that ccache recognises it.
# -pthread and -fPIC: the compiler only accepts precompiled headers in files with the same options. So all
# files get these two. Qt needs -fPIC.
add_compile_options(-fPIC -pthread "$<$<COMPILE_LANGUAGE:CXX>:-Xclang;-fno-pch-timestamp>")
add_link_options(LINKER:--gc-sections)
function(kq_common_headers name)
    cmake_parse_arguments(COMMON "" "" "HEADERS;LIBRARIES;OPTIONS" ${ARGN})
    file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/${name}.cpp CONTENT "// Carries the headers.\n")
    set(compiled ${CMAKE_BINARY_DIR}/CMakeFiles/${name}.dir/cmake_pch.hxx.pch)
    set_source_files_properties(${compiled} PROPERTIES GENERATED ON LANGUAGE CXX OBJECT_DEPENDS ${compiled}
        SKIP_PRECOMPILE_HEADERS ON COMPILE_OPTIONS "-xnone;-Wno-unused-command-line-argument")
    add_library(${name} STATIC EXCLUDE_FROM_ALL ${CMAKE_BINARY_DIR}/${name}.cpp ${compiled})
    target_link_libraries(${name} PRIVATE kq_options nlohmann_json::nlohmann_json fmt::fmt ${COMMON_LIBRARIES})
    target_compile_options(${name} PRIVATE -fpch-codegen ${COMMON_OPTIONS})
    target_precompile_headers(${name} PRIVATE <expected> <string> <string_view> <vector> <map> <memory> <functional>
        <chrono> <optional> <algorithm> <span> <semaphore> <stop_token> <deque> <set> <list> <variant> <unordered_map>
        <boost/asio/awaitable.hpp> ${CMAKE_SOURCE_DIR}/src/base/common_code.h ${COMMON_HEADERS})
endfunction()
function(kq_use_common_headers target name)
    target_precompile_headers(${target} REUSE_FROM ${name})
    target_link_libraries(${target} PUBLIC ${name})
endfunction()

kq_common_headers(kq_headers)
set(feature_headers ipc/events.h ipc/router.h runtime/http.h runtime/saver.h runtime/semaphore.h session/registry.h
    desktop/desktop.h features/program.h features/windows/windows.h)
list(TRANSFORM feature_headers PREPEND ${CMAKE_SOURCE_DIR}/src/)
kq_common_headers(kq_feature_headers HEADERS ${feature_headers})
# Compiling the tests takes longer than running them, so they are not optimised.
set(test_options -O0)
set(test_headers <gtest/gtest.h> <gmock/gmock.h> ${CMAKE_SOURCE_DIR}/tests/support/common_code.h)
kq_common_headers(kq_test_headers HEADERS ${test_headers} LIBRARIES GTest::gmock OPTIONS ${test_options})
kq_common_headers(kq_feature_test_headers
    HEADERS ${test_headers} ${feature_headers} ${CMAKE_SOURCE_DIR}/tests/support/test_program.h
    LIBRARIES GTest::gmock OPTIONS ${test_options} -I${CMAKE_SOURCE_DIR}/tests)
# Compiler options for fuzz tests and for the libraries that they test. The code is optimised, because faster
# code can try more inputs. It is also instrumented: the fuzzer sees which code an input has reached, and
# derives new inputs from that.
set(fuzz_options -O1 -fsanitize=fuzzer-no-link)
# -fno-pch-codegen: each file gets its own copy of the inline functions from the precompiled headers, so the
# compiler can optimise them better.
kq_common_headers(kq_fuzz_headers OPTIONS ${fuzz_options} -fno-pch-codegen)

# kq_room(<folder below src/> [USES room...] [LIBRARIES library...] [SOURCES file...])
#
# Declares a room, which is a static library. Without SOURCES it has every .cpp file of the folder. It is only
# built if a program that uses it is built.
function(kq_room folder)
    cmake_parse_arguments(ROOM "" "" "USES;LIBRARIES;SOURCES" ${ARGN})
    string(REPLACE "/" "_" name ${folder})
    if(NOT ROOM_SOURCES)
        file(GLOB ROOM_SOURCES CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/${folder}/*.cpp)
    endif()
    list(TRANSFORM ROOM_USES REPLACE "/" "_")
    list(TRANSFORM ROOM_USES PREPEND kq_)
    if(ROOM_SOURCES)
        add_library(kq_${name} STATIC EXCLUDE_FROM_ALL ${ROOM_SOURCES})
        target_link_libraries(kq_${name} PUBLIC kq_options ${ROOM_USES} ${ROOM_LIBRARIES})
        if(folder MATCHES "^features/")
            kq_use_common_headers(kq_${name} kq_feature_headers)
        else()
            kq_use_common_headers(kq_${name} kq_headers)
        endif()
    else()
        add_library(kq_${name} INTERFACE)
        target_link_libraries(kq_${name} INTERFACE kq_options ${ROOM_USES} ${ROOM_LIBRARIES})
    endif()
    set_property(GLOBAL APPEND PROPERTY KQ_ROOMS ${folder})
endfunction()

# kq_test(<name> SOURCES file... USES room... [LIBRARIES library...] [THREADS | SCREEN | FAST])
#
# THREADS: the test also runs under the thread sanitizer. Tests without this option do not.
# SCREEN: the test opens real windows. It only runs in the release build, on a virtual screen.
# FAST: the test computes so much that it needs optimised code. It only runs in the release build.
function(kq_test name)
    cmake_parse_arguments(TEST "THREADS;SCREEN;FAST" "" "SOURCES;USES;LIBRARIES" ${ARGN})
    set(builds check)
    if(TEST_THREADS)
        set(builds check thread)
    elseif(TEST_SCREEN)
        set(builds release)
        set(runner ${CMAKE_SOURCE_DIR}/scripts/virtual --always)
    elseif(TEST_FAST)
        set(builds release)
    endif()
    if(NOT KQ_BUILD IN_LIST builds)
        return()
    endif()
    set(headers kq_test_headers)
    if(CMAKE_CURRENT_SOURCE_DIR MATCHES "/tests/(features|session)")
        set(headers kq_feature_test_headers)
        # the tests in tests/features/ and tests/session/ use `TestProgram`, which needs these libraries
        list(APPEND TEST_USES connection features/windows)
    endif()
    list(TRANSFORM TEST_USES REPLACE "/" "_")
    list(TRANSFORM TEST_USES PREPEND kq_)
    add_executable(test_${name} ${TEST_SOURCES})
    target_include_directories(test_${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
    target_link_libraries(test_${name} PRIVATE ${TEST_USES} ${TEST_LIBRARIES})
    target_compile_options(test_${name} PRIVATE ${test_options})
    # Link our precompiled headers before GTest. Both can contain a compiled copy of the same template code,
    # for example of shared_ptr, and the linker uses the first copy. Only our own copy is instrumented by the
    # sanitizers.
    kq_use_common_headers(test_${name} ${headers})
    target_link_libraries(test_${name} PRIVATE GTest::gmock GTest::gtest_main)
    add_test(NAME ${name} COMMAND ${runner} $<TARGET_FILE:test_${name}> WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
endfunction()

# kq_fuzz(<name> SOURCES file... USES room... [LIBRARIES library...]): a libFuzzer target that instruments the
# rooms it names. Its seed inputs, if any, are in tests/fuzz/<name>/. As a test, with the label "fuzz", it
# runs for a minute. The inputs that it finds are kept in the build folder for the next run.
function(kq_fuzz name)
    cmake_parse_arguments(FUZZ "" "" "SOURCES;USES;LIBRARIES" ${ARGN})
    if(NOT KQ_BUILD STREQUAL "check")
        return()
    endif()
    list(TRANSFORM FUZZ_USES REPLACE "/" "_")
    list(TRANSFORM FUZZ_USES PREPEND kq_)
    add_executable(fuzz_${name} ${FUZZ_SOURCES})
    target_include_directories(fuzz_${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
    target_link_libraries(fuzz_${name} PRIVATE ${FUZZ_USES} ${FUZZ_LIBRARIES})
    target_link_options(fuzz_${name} PRIVATE -fsanitize=fuzzer)
    foreach(target fuzz_${name} kq_base ${FUZZ_USES})
        target_compile_options(${target} PRIVATE ${fuzz_options})
        kq_use_common_headers(${target} kq_fuzz_headers)
    endforeach()
    set(found ${CMAKE_BINARY_DIR}/found/${name})
    file(MAKE_DIRECTORY ${found})
    file(GLOB first_inputs ${CMAKE_SOURCE_DIR}/tests/fuzz/${name})
    add_test(NAME fuzz_${name} COMMAND fuzz_${name} -max_total_time=60 -rss_limit_mb=2048 -verbosity=0
             ${found} ${first_inputs})
    set_tests_properties(fuzz_${name} PROPERTIES LABELS fuzz COST -1)  # runs after all other tests
endfunction()

# kq_bench(<name> SOURCES file... USES room...): benchmarks, run by ./bench.
function(kq_bench name)
    cmake_parse_arguments(BENCH "" "" "SOURCES;USES;LIBRARIES" ${ARGN})
    if(NOT KQ_BUILD STREQUAL "release")
        return()
    endif()
    list(TRANSFORM BENCH_USES REPLACE "/" "_")
    list(TRANSFORM BENCH_USES PREPEND kq_)
    add_executable(bench_${name} ${BENCH_SOURCES})
    target_include_directories(bench_${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
    target_link_libraries(bench_${name} PRIVATE ${BENCH_USES} ${BENCH_LIBRARIES} benchmark::benchmark_main)
    kq_use_common_headers(bench_${name} kq_headers)
endfunction()

# kq_embed(<room> <name> <file>): embeds the file into the room's library, as
# extern "C" const char name[], name_end[].
function(kq_embed room name file)
    set(source ${CMAKE_CURRENT_BINARY_DIR}/${name}.S)
    file(CONFIGURE OUTPUT ${source} CONTENT [[
.section .rodata
.globl @name@, @name@_end
@name@:
.incbin "@file@"
@name@_end:
.byte 0
.section .note.GNU-stack,"",%progbits
]] @ONLY)
    set_source_files_properties(${source} PROPERTIES OBJECT_DEPENDS ${file})
    string(REPLACE "/" "_" room ${room})
    target_sources(kq_${room} PRIVATE ${source})
endfunction()
