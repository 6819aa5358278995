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

# nolvaret_test(NAME [libraries...]): all *.cpp of this folder as the program test_NAME; each test is one for ctest.
function(nolvaret_test name)
    file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
    if(NOT sources)
        return()
    endif()
    add_executable(test_${name} ${sources} ${PROJECT_SOURCE_DIR}/tests/OwnSettings.cpp)
    target_include_directories(test_${name} PRIVATE ${PROJECT_SOURCE_DIR})
    target_link_libraries(test_${name} PRIVATE ${ARGN} GTest::gmock GTest::gtest_main)
    gtest_discover_tests(test_${name} TEST_PREFIX "${name}." DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 120)
endfunction()
