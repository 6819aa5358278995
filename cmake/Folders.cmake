# One static library for each folder, and one test program for each folder of tests.

include(GoogleTest)

# nolvaret_folder(NAME [folders it builds on...]): the sources of this folder as the library NAME. The module takes them
# as objects, so that nothing it exports is lost.
function(nolvaret_folder name)
    file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
    if(NOT sources)
        set(sources ${PROJECT_SOURCE_DIR}/cmake/empty.cpp)
    endif()
    add_library(${name} STATIC ${sources})
    target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/include ${PROJECT_SOURCE_DIR}
                                              ${PROJECT_SOURCE_DIR}/engine)
    target_link_libraries(${name} PUBLIC ${ARGN} Threads::Threads)
    set_property(GLOBAL APPEND PROPERTY NOLVARET_FOLDERS ${name})
endfunction()

# nolvaret_link(PROGRAM [libraries...]): a program with the decoder inside looks for ZServer beside itself, as the module
# does. Without it there, it would test the fallback.
function(nolvaret_link program)
    target_link_libraries(${program} PRIVATE ${ARGN})
    if(decoder IN_LIST ARGN)
        add_dependencies(${program} ZServer)
        file(CREATE_LINK ${PROJECT_BINARY_DIR}/ZServer ${CMAKE_CURRENT_BINARY_DIR}/ZServer SYMBOLIC)
    endif()
endfunction()

# Tests in which threads meet and time doesn't count, by folder. They have the label "threads": CI runs them under the
# thread sanitizer too, which makes everything many times slower.
foreach(folder framework packer exchange readers output fileobject)
    set(threads_${folder} "*-Timed*")
    set(others_${folder} "Timed*")
endforeach()
set(threads_playlist "PlaylistLife.Many*:PlaylistLife.Closes*:PlaylistSteps*:PlaylistRelay*:NextList*:SharedObjects*")
set(others_playlist "-${threads_playlist}")
# The files they lie in are a program of their own: the rest of this large folder needn't be compiled for them.
set(files_playlist "/(GoesOn|Life|Relay|Steps)Test.cpp$")

add_custom_target(threads)    # the programs that have some

# nolvaret_test(NAME [libraries...]): all *.cpp of this folder as the program test_NAME; each test is one for ctest.
function(nolvaret_test name)
    file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
    if(NOT sources)
        return()
    endif()
    set(program test_${name})
    set(discovery TEST_PREFIX "${name}." DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60 PROPERTIES TIMEOUT 300)
    if(files_${name})
        set(rest ${sources})
        list(FILTER rest EXCLUDE REGEX ${files_${name}})
        list(FILTER sources INCLUDE REGEX ${files_${name}})
        nolvaret_test_program(${program} "${rest}" ${ARGN})
        gtest_discover_tests(${program} ${discovery})
        add_dependencies(${program} ${program}_threads)    # who builds the one wants all tests of the folder
        string(APPEND program _threads)
    endif()
    nolvaret_test_program(${program} "${sources}" ${ARGN})
    if(threads_${name})
        add_dependencies(threads ${program})
        gtest_discover_tests(${program} TEST_FILTER "${threads_${name}}" ${discovery} LABELS threads)
    endif()
    gtest_discover_tests(${program} TEST_FILTER "${others_${name}}" ${discovery})
endfunction()

function(nolvaret_test_program program sources)
    add_executable(${program} ${sources} ${PROJECT_SOURCE_DIR}/tests/OwnSettings.cpp)
    target_include_directories(${program} PRIVATE ${PROJECT_SOURCE_DIR})
    nolvaret_link(${program} ${ARGN} GTest::gmock GTest::gtest_main)
endfunction()
