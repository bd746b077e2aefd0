# A room is a folder of src/ and a library of the same name: src/tags/mp4 is the target tags-mp4.
# LINKS names the rooms and libraries whose headers it includes; PACKAGES those found by pkg-config.
function(add_room)
  cmake_parse_arguments(ROOM "" "" "LINKS;PACKAGES" ${ARGN})
  file(RELATIVE_PATH name ${PROJECT_SOURCE_DIR}/src ${CMAKE_CURRENT_SOURCE_DIR})
  string(REPLACE "/" "-" name ${name})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  if(sources)
    add_library(${name} STATIC ${sources})
    set(kind PUBLIC)
  else()
    add_library(${name} INTERFACE)
    set(kind INTERFACE)
  endif()
  target_include_directories(${name} ${kind} ${PROJECT_SOURCE_DIR}/src)
  target_link_libraries(${name} ${kind} ${ROOM_LINKS})
  link_packages(${name} ${kind} ${ROOM_PACKAGES})
endfunction()

# Links libraries that pkg-config knows.
function(link_packages target kind)
  foreach(package ${ARGN})
    if(NOT TARGET PkgConfig::${package})
      pkg_check_modules(${package} REQUIRED IMPORTED_TARGET GLOBAL ${package})
    endif()
    target_link_libraries(${target} ${kind} PkgConfig::${package})
  endforeach()
endfunction()

# The tests of a room: every .cpp of this folder, in one program that ctest runs case by case.
function(add_room_tests)
  cmake_parse_arguments(TESTS "" "" "LINKS;PACKAGES" ${ARGN})
  file(RELATIVE_PATH name ${PROJECT_SOURCE_DIR}/tests ${CMAKE_CURRENT_SOURCE_DIR})
  string(REPLACE "/" "-" name ${name})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  add_executable(test-${name} ${sources})
  target_include_directories(test-${name} PRIVATE ${PROJECT_SOURCE_DIR}/src ${PROJECT_SOURCE_DIR}/tests)
  target_compile_definitions(test-${name} PRIVATE SOURCE_FOLDER="${PROJECT_SOURCE_DIR}"
                                                  PROGRAM_FOLDER="${CMAKE_RUNTIME_OUTPUT_DIRECTORY}")
  target_link_libraries(test-${name} PRIVATE ${TESTS_LINKS} GTest::gmock GTest::gtest_main)
  link_packages(test-${name} PRIVATE ${TESTS_PACKAGES})
  gtest_discover_tests(test-${name} TEST_PREFIX ${name}. DISCOVERY_MODE PRE_TEST
                       DISCOVERY_TIMEOUT 300 PROPERTIES TIMEOUT 1800)
endfunction()

# Adds every subfolder that has a CMakeLists.txt, in alphabetical order.
function(add_subfolders)
  file(GLOB lists CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} */CMakeLists.txt)
  foreach(list ${lists})
    get_filename_component(folder ${list} DIRECTORY)
    add_subdirectory(${folder})
  endforeach()
endfunction()
