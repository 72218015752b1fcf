# A folder is one static library, one test program and one benchmark program. Its sources are found, and the folders
# that it links follow from their includes (tools/folders.py).

# Adds every folder that has a CMakeLists.txt. The list of folders and of what they use is remade whenever a source
# changes; CMake runs again only if the list then differs.
macro(rezaz_add_folders)
  set(patterns)
  foreach(top platform rezaz rezaz_iq rezaz_hwl host)
    list(APPEND patterns ${top}/*.h ${top}/*.cc ${top}/*.proto ${top}/CMakeLists.txt)
  endforeach()
  file(GLOB_RECURSE all_sources CONFIGURE_DEPENDS ${patterns})

  set(folder_list ${PROJECT_BINARY_DIR}/folders.cmake)
  set(scan ${PYTHON} -B ${PROJECT_SOURCE_DIR}/tools/folders.py ${folder_list})
  execute_process(COMMAND ${scan} COMMAND_ERROR_IS_FATAL ANY)
  # The scan itself says which files it has read, since only then does Ninja forgive that one has been deleted. It runs
  # again when there are others.
  file(CONFIGURE OUTPUT ${folder_list}.sources CONTENT "${all_sources}")
  add_custom_command(OUTPUT ${folder_list} COMMAND ${scan}
    DEPENDS ${folder_list}.sources ${PROJECT_SOURCE_DIR}/tools/folders.py DEPFILE ${folder_list}.d
    COMMENT "Following includes")
  add_custom_target(folder_list DEPENDS ${folder_list})
  include(${folder_list})

  add_library(test_main STATIC EXCLUDE_FROM_ALL cmake/test_main.cc)
  rezaz_use_precompiled(test_main precompiled_test)
  foreach(folder ${REZAZ_FOLDERS})
    add_subdirectory(${folder})
  endforeach()
endmacro()

# rezaz_folder([PROGRAM name] [LOADS_LIBRARY] [USES folder...] [SOURCES generated_file...])
#   PROGRAM        <name>.cc holds a main() and becomes the program <name>.
#   LOADS_LIBRARY  The folder's programs load librezaz_hwl.so, so they link the shared libraries that it links. In
#                  and below host/PRODUCT it is librezaz_hwl_PRODUCT.so.
#   USES           Folders that only generated sources include.
#   SOURCES        Outputs of rezaz_generate().
function(rezaz_folder)
  cmake_parse_arguments(arg "LOADS_LIBRARY" "PROGRAM" "USES;SOURCES" ${ARGN})
  file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  string(REPLACE "/" "." name ${folder})

  file(GLOB sources *.cc)
  foreach(kind test_util test benchmark fuzzer)
    file(GLOB ${kind}_sources *_${kind}.cc)
    list(FILTER sources EXCLUDE REGEX "_${kind}\\.cc$")
  endforeach()
  list(FILTER sources EXCLUDE REGEX "/${arg_PROGRAM}\\.cc$")

  _rezaz_compile_protos(generated)
  list(APPEND generated ${arg_SOURCES})
  if(generated)
    add_custom_target(${name}.generated DEPENDS ${generated})
  endif()

  set(precompiled precompiled)
  if(folder MATCHES "^rezaz/(core|controllers)(/|$)")
    set(precompiled precompiled_node)
  endif()

  if(sources OR generated)
    add_library(${name} STATIC ${sources} ${generated})
    target_compile_options(${name} PRIVATE ${REZAZ_PROFILE_FLAGS})
    set_property(SOURCE ${sources} ${generated} APPEND PROPERTY OBJECT_DEPENDS ${REZAZ_PROFILE})
    rezaz_use_precompiled(${name} ${precompiled})
    _rezaz_wait_for_generated(${name} ${REZAZ_USES_${name}})
  endif()

  if(arg_PROGRAM)
    _rezaz_program(${arg_PROGRAM} ${precompiled} "${REZAZ_USES_${name}}" ${arg_PROGRAM}.cc)
  endif()

  if(test_sources)
    _rezaz_program(${name}.test ${precompiled}_test "${REZAZ_TEST_USES_${name}}" ${test_sources} ${test_util_sources})
    target_link_libraries(${name}.test PRIVATE test_main gmock gtest)
    add_test(NAME ${folder} COMMAND ${name}.test --gtest_brief=1)
    set_tests_properties(${folder} PROPERTIES TIMEOUT 1200 ENVIRONMENT
      "TSAN_OPTIONS=halt_on_error=1:second_deadlock_stack=1;UBSAN_OPTIONS=print_stacktrace=1")
    # These run the whole simulated device, which takes several processors and, under a sanitizer, many minutes.
    if(arg_LOADS_LIBRARY)
      set_tests_properties(${folder} PROPERTIES TIMEOUT 2400 PROCESSORS $<IF:$<BOOL:${REZAZ_VARIANT}>,3,2>)
    endif()
  endif()

  if(benchmark_sources AND NOT REZAZ_VARIANT)
    _rezaz_program(${name}.benchmark ${precompiled} "${REZAZ_TEST_USES_${name}}" ${benchmark_sources} ${test_util_sources})
    target_link_libraries(${name}.benchmark PRIVATE benchmark::benchmark_main TBB::tbb gmock gtest)
  endif()

  # A fuzzer compiles its folder and those below it once more, with the coverage counters that steer it.
  if(REZAZ_VARIANT STREQUAL "address")
    foreach(source ${fuzzer_sources})
      file(GLOB_RECURSE fuzzed *.cc)
      list(FILTER fuzzed EXCLUDE REGEX "(_(test|test_util|benchmark|fuzzer)\\.cc$|/test_support/)")
      get_filename_component(fuzzer ${source} NAME_WE)
      _rezaz_program(${fuzzer} ${precompiled} "${REZAZ_TEST_USES_${name}}" ${source} ${fuzzed})
      target_compile_options(${fuzzer} PRIVATE -fsanitize-coverage=inline-8bit-counters,pc-table,trace-cmp)
      target_link_options(${fuzzer} PRIVATE -fsanitize=fuzzer)
    endforeach()
  endif()
endfunction()

# rezaz_generate(variable OUTPUTS file... COMMAND ... DEPENDS ...)
# Runs COMMAND in this folder's place in the generated tree, where it writes OUTPUTS; they are included by the same
# path as if they lay in the folder. Sets the variable to their paths, for rezaz_folder(SOURCES).
function(rezaz_generate variable)
  cmake_parse_arguments(arg "" "" "OUTPUTS;COMMAND;DEPENDS" ${ARGN})
  file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  set(directory ${REZAZ_GENERATED_DIR}/${folder})
  file(MAKE_DIRECTORY ${directory})
  list(TRANSFORM arg_OUTPUTS PREPEND ${directory}/)
  add_custom_command(OUTPUT ${arg_OUTPUTS} COMMAND ${arg_COMMAND} DEPENDS ${arg_DEPENDS}
    WORKING_DIRECTORY ${directory} COMMENT "Generating the sources of ${folder}" VERBATIM)
  set(${variable} ${arg_OUTPUTS} PARENT_SCOPE)
endfunction()

# Sets the variable to the link items for these folders: the shared library of those that belong to one (unless that
# is `own_library`), the static library of the others.
function(rezaz_product_links variable own_library)
  set(items)
  foreach(used ${ARGN})
    if(REZAZ_SHARED_${used} AND NOT REZAZ_SHARED_${used} STREQUAL own_library)
      list(APPEND items ${REZAZ_SHARED_${used}})
    elseif(NOT REZAZ_SHARED_${used})
      list(APPEND items ${used})
    endif()
  endforeach()
  list(REMOVE_DUPLICATES items)
  set(${variable} ${items} PARENT_SCOPE)
endfunction()

function(_rezaz_program target precompiled uses)
  add_executable(${target} ${ARGN})
  rezaz_use_precompiled(${target} ${precompiled})
  _rezaz_wait_for_generated(${target} ${uses})
  if(arg_LOADS_LIBRARY)
    rezaz_product_links(uses "" ${uses})
    add_dependencies(${target} camera_library)
    if(folder MATCHES "^host/([^/]+)" AND CMAKE_MATCH_1 IN_LIST REZAZ_PRODUCTS)
      add_dependencies(${target} ${CMAKE_MATCH_1}_library)
    endif()
  elseif("platform.android" IN_LIST uses)
    # The graphics mapper is found by its name, also where the platform is linked into the program.
    target_link_options(${target} PRIVATE LINKER:--undefined=AIMapper_loadIMapper
      LINKER:--export-dynamic-symbol=AIMapper_loadIMapper)
  endif()
  target_link_libraries(${target} PRIVATE ${uses} outside_libraries)
  # Compiling need not wait for the libraries that are only linked.
  set_target_properties(${target} PROPERTIES OPTIMIZE_DEPENDENCIES ON)
endfunction()

function(_rezaz_wait_for_generated target)
  foreach(used ${ARGN})
    if(used IN_LIST REZAZ_GENERATING)
      add_dependencies(${target} ${used}.generated)
    endif()
  endforeach()
endfunction()

function(_rezaz_compile_protos variable)
  set(outputs)
  file(GLOB protos RELATIVE ${PROJECT_SOURCE_DIR} *.proto)
  foreach(proto ${protos})
    string(REGEX REPLACE "\\.proto$" ".pb" stem ${REZAZ_GENERATED_DIR}/${proto})
    get_filename_component(directory ${stem} DIRECTORY)
    file(MAKE_DIRECTORY ${directory})
    add_custom_command(OUTPUT ${stem}.cc ${stem}.h
      COMMAND protobuf::protoc --cpp_out=${REZAZ_GENERATED_DIR} --dependency_out=${stem}.d
              -I ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/${proto}
      DEPENDS ${PROJECT_SOURCE_DIR}/${proto}
      DEPFILE ${stem}.d
      COMMENT "Compiling ${proto}")
    set_source_files_properties(${stem}.cc PROPERTIES COMPILE_OPTIONS -w)
    list(APPEND outputs ${stem}.cc ${stem}.h)
  endforeach()
  set(${variable} ${outputs} PARENT_SCOPE)
endfunction()
