# The functions with which the folders of src/ and tests/ describe their targets.

# The target name of a folder: src/tags/mp4 is tags-mp4.
function(get_folder_target root result)
  file(RELATIVE_PATH path ${PROJECT_SOURCE_DIR}/${root} ${CMAKE_CURRENT_SOURCE_DIR})
  string(REPLACE "/" "-" name ${path})
  set(${result} ${name} PARENT_SCOPE)
endfunction()

# The sources of this folder, and of those subfolders that have no CMakeLists.txt of their own.
function(get_folder_sources result)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} *.cpp *.h)
  file(GLOB_RECURSE lists CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} CMakeLists.txt)
  list(REMOVE_ITEM lists CMakeLists.txt)
  foreach(list ${lists})
    get_filename_component(folder ${list} DIRECTORY)
    list(FILTER sources EXCLUDE REGEX "^${folder}/")
  endforeach()
  set(${result} ${sources} PARENT_SCOPE)
endfunction()

# The position in LAYERS (src/CMakeLists.txt) of a library of ours; -1 for any other.
function(get_layer_position target result)
  set(${result} -1 PARENT_SCOPE)
  set(position 0)
  foreach(folder ${LAYERS})
    string(REPLACE "/" "-" name ${folder})
    if(target MATCHES "^${name}(-|$)")
      set(${result} ${position} PARENT_SCOPE)
    endif()
    math(EXPR position "${position} + 1")
  endforeach()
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

# Links Qt modules (Core, Widgets …) and runs moc over the target's sources.
function(link_qt target kind)
  if(ARGN)
    list(TRANSFORM ARGN PREPEND Qt6:: OUTPUT_VARIABLE modules)
    target_link_libraries(${target} ${kind} ${modules})
    target_compile_definitions(${target} ${kind} QT_NO_KEYWORDS)
    # moc can't parse the concepts of the standard library, which the engine's headers bring in.
    set_target_properties(${target} PROPERTIES AUTOMOC ON AUTOMOC_MOC_OPTIONS -D_GLIBCXX_CONCEPTS)
  endif()
endfunction()

# Makes a target part of what users run: ./run builds it, and it is installed. Programs and modules find each other
# in one folder; only the two applications get a link in bin/.
set(PROGRAM_DESTINATION libexec/vellumsong)
function(ship target)
  add_dependencies(programs ${target})
  install(TARGETS ${target} DESTINATION ${PROGRAM_DESTINATION})
endfunction()

# The library of a folder of src/.
#   LINKS     the libraries whose headers it includes
#   PACKAGES  those that pkg-config finds
#   QT        Qt modules
#   ICONS     the Bootstrap icons that it shows; they are compiled in
#   PROGRAM   the name of the program that the folder's main.cpp and the library make
#   OBJECT    its objects are linked whether or not anything above refers to them
function(add_folder_library)
  cmake_parse_arguments(ARG "OBJECT" "PROGRAM" "LINKS;PACKAGES;QT;ICONS" ${ARGN})
  get_folder_target(src name)
  get_folder_sources(sources)
  list(REMOVE_ITEM sources main.cpp)
  if(ARG_OBJECT)
    add_library(${name} OBJECT ${sources})
    target_sources(${name} INTERFACE $<TARGET_OBJECTS:${name}>)
  else()
    add_library(${name} STATIC ${sources})
  endif()
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/src)
  target_link_libraries(${name} PUBLIC ${ARG_LINKS})
  link_packages(${name} PUBLIC ${ARG_PACKAGES})
  link_qt(${name} PUBLIC ${ARG_QT})
  record_links(${ARG_LINKS})
  if(ARG_ICONS)
    find_path(ICON_FOLDER disc-fill.svg PATH_SUFFIXES share/bootstrap-icons/svg REQUIRED)
    list(TRANSFORM ARG_ICONS REPLACE "(.+)" "${ICON_FOLDER}/\\1.svg")
    qt_add_resources(${name} ${name}-icons PREFIX /icons BASE ${ICON_FOLDER} FILES ${ARG_ICONS})
  endif()

  if(ARG_PROGRAM)
    add_executable(${ARG_PROGRAM} main.cpp)
    target_link_libraries(${ARG_PROGRAM} PRIVATE ${name})
    ship(${ARG_PROGRAM})
  endif()
endfunction()

# Checks the links of this folder against the order of layers, and notes them for the test of includes.
function(record_links)
  get_folder_target(src name)
  get_layer_position(${name} own)
  foreach(link ${ARGN})
    get_layer_position(${link} other)
    if(other GREATER own)
      message(FATAL_ERROR "${name} links ${link}, which comes after it in the order of layers")
    endif()
  endforeach()
  list(JOIN ARGN " " links)
  file(APPEND ${LIBRARY_LIST} "${name} ${links}\n")
endfunction()

# The tests of a folder: one program, which ctest runs case by case.
#   LINKS, PACKAGES, QT  as for a library
#   RUNS                 the programs and modules that the tests start or load
#   WORKER               the program also serves as its own worker process
#   THREADS              the code under test has threads: CI runs the tests under the thread sanitizer too
function(add_folder_tests)
  cmake_parse_arguments(ARG "WORKER;THREADS" "" "LINKS;PACKAGES;QT;RUNS" ${ARGN})
  get_folder_target(tests name)
  get_folder_sources(sources)
  set(program test-${name})
  add_executable(${program} ${sources})
  target_link_libraries(${program} PRIVATE ${ARG_LINKS} support-main)
  link_packages(${program} PRIVATE ${ARG_PACKAGES})
  link_qt(${program} PRIVATE ${ARG_QT})
  if(ARG_WORKER)
    target_link_libraries(${program} PRIVATE support-worker)
  endif()
  if(ARG_RUNS)
    add_dependencies(${program} ${ARG_RUNS})
  endif()
  if(ARG_THREADS)
    add_dependencies(threaded-tests ${program})
  elseif(VELLUMSONG_SANITIZE STREQUAL thread)
    return()
  endif()
  gtest_discover_tests(${program} TEST_PREFIX ${name}. DISCOVERY_MODE PRE_TEST
                       DISCOVERY_TIMEOUT 300 PROPERTIES TIMEOUT 900)
endfunction()

# Adds every subfolder that has a CMakeLists.txt, in alphabetical order.
function(add_subfolders)
  file(GLOB lists CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} */CMakeLists.txt)
  foreach(list ${lists})
    get_filename_component(folder ${list} DIRECTORY)
    add_subdirectory(${folder})
  endforeach()
endfunction()
