# How every file is compiled and linked: flags, variants, ccache and the precompiled headers.

set(REZAZ_VARIANT "${REZAZ_SANITIZE}" CACHE STRING
    "Empty for the usual build; address (also finds undefined behaviour), thread, profile (counts what runs) or debug")

set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bin)
set(CMAKE_BUILD_RPATH_USE_ORIGIN ON)
set(CMAKE_BUILD_RPATH "$ORIGIN")
set(CMAKE_POSITION_INDEPENDENT_CODE OFF)  # -fPIC is among the flags below, alike for programs and libraries.
set(REZAZ_GENERATED_DIR ${PROJECT_BINARY_DIR}/generated)

# Results are defined by separately rounded operations, hence no fused multiply-add.
# Nothing here throws, and what the standard library throws ends the process either way.
set(REZAZ_CODE_FLAGS -std=c++20 -fPIC -pthread -fno-exceptions -ffp-contract=off -fvisibility-inlines-hidden
    -gline-tables-only -ffunction-sections -DNDEBUG -DFMT_SHARED)
if(REZAZ_VARIANT STREQUAL "address")
  set(instrumentation -fsanitize=address,undefined -fno-sanitize-recover=undefined)
  # Loops that ask for wide vectors do without when each of their steps is checked.
  list(APPEND REZAZ_CODE_FLAGS -O1 -fno-omit-frame-pointer -D_GLIBCXX_ASSERTIONS -Wno-pass-failed ${instrumentation})
elseif(REZAZ_VARIANT STREQUAL "thread")
  set(instrumentation -fsanitize=thread)
  list(APPEND REZAZ_CODE_FLAGS -O1 ${instrumentation})
elseif(REZAZ_VARIANT STREQUAL "debug")
  # A debugger that starts at the top of the checkout finds the source there.
  list(APPEND REZAZ_CODE_FLAGS -O0 -g -fdebug-compilation-dir=. -D_GLIBCXX_ASSERTIONS)
elseif(REZAZ_VARIANT MATCHES "^(profile)?$")
  # A frame passes through megabytes of code that the processor has not seen since the last frame, so what stands
  # everywhere must be short: copying and releasing a shared pointer is a call, and a call into another library needs no
  # stub.
  set(shared_count _ZNSt16_Sp_counted_baseILN9__gnu_cxx12_Lock_policyE2EE)
  # Profiles name a local function by its file, which must not depend on the place of the checkout.
  set(short_names -mllvm=-static-func-full-module-prefix=false)
  if(REZAZ_VARIANT)
    set(instrumentation -fprofile-generate)
    list(APPEND REZAZ_CODE_FLAGS ${short_names})
  endif()
  list(APPEND REZAZ_CODE_FLAGS -O2 -fno-plt -mllvm=-force-attribute=${shared_count}10_M_releaseEv:noinline
    -mllvm=-force-attribute=${shared_count}15_M_add_ref_copyEv:noinline ${instrumentation})
else()
  message(FATAL_ERROR "REZAZ_VARIANT is \"${REZAZ_VARIANT}\"; it must be address, thread, profile, debug or empty")
endif()

add_compile_options(${REZAZ_CODE_FLAGS}
  -Wall -Wextra -Wthread-safety -Werror -Wno-unused-parameter -Wno-missing-field-initializers -Wno-sign-compare
  -Wno-deprecated-declarations  # The standard library's own stable_sort sets it off.
  # File names in logs start at the top of the checkout. ccache hands the compiler the relative form.
  -ffile-prefix-map=${PROJECT_SOURCE_DIR}/= -ffile-prefix-map=../../=)
add_link_options(-fuse-ld=mold -pthread ${instrumentation} LINKER:--as-needed LINKER:--gc-sections)
include_directories(${PROJECT_SOURCE_DIR})
include_directories(SYSTEM ${REZAZ_GENERATED_DIR})

# What each frame of a preview runs (tools/profile_preview.py). The compiler makes that path short; functions that have
# changed since are compiled as if they were new.
if(NOT REZAZ_VARIANT)
  set(REZAZ_PROFILE ${PROJECT_SOURCE_DIR}/cmake/preview_profile.tar.xz)
  set(REZAZ_PREVIEW ${PROJECT_BINARY_DIR}/preview)
  file(ARCHIVE_EXTRACT INPUT ${REZAZ_PROFILE} DESTINATION ${REZAZ_PREVIEW})
  execute_process(COMMAND llvm-profdata-19 merge --output=${REZAZ_PREVIEW}/profdata ${REZAZ_PREVIEW}/profile.txt
    COMMAND_ERROR_IS_FATAL ANY)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${REZAZ_PROFILE})
  set(REZAZ_PROFILE_FLAGS -fprofile-use=preview/profdata ${short_names} -Wno-profile-instr-out-of-date
      -Wno-profile-instr-unprofiled -Wno-backend-plugin)
endif()

# With paths relative to the checkout, other build directories and other clones hit the same cache entries.
find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_DEPEND=1
      CCACHE_PCH_EXTSUM=1 CCACHE_SLOPPINESS=pch_defines,time_macros ${CCACHE})
endif()

# rezaz_precompile(name HEADERS cmake/header... [FLAGS flag...] [DEPENDS generated_header...])
function(rezaz_precompile name)
  cmake_parse_arguments(arg "" "" "HEADERS;FLAGS;DEPENDS" ${ARGN})
  list(TRANSFORM arg_HEADERS PREPEND ${PROJECT_SOURCE_DIR}/cmake/)
  set(script ${PROJECT_SOURCE_DIR}/cmake/precompile.sh)
  set(output ${PROJECT_BINARY_DIR}/${name}.pch)
  add_custom_command(OUTPUT ${output}
    COMMAND ${script} ${output} ${arg_HEADERS} --
            ${CMAKE_CXX_COMPILER} -I${PROJECT_SOURCE_DIR} -isystem ${REZAZ_GENERATED_DIR} ${REZAZ_CODE_FLAGS} ${arg_FLAGS}
            -ffile-prefix-map=${PROJECT_SOURCE_DIR}/= -Xclang -fno-pch-timestamp -fpch-instantiate-templates
    WORKING_DIRECTORY /
    DEPENDS ${script} ${arg_HEADERS} ${arg_DEPENDS}
    DEPFILE ${output}.d
    COMMENT "Precompiling headers: ${name}")
  add_custom_target(${name} DEPENDS ${output})
  set(REZAZ_FLAGS_${name} ${arg_FLAGS} PARENT_SCOPE)
endfunction()

# Optimising the expansions of test macros takes long and gains nothing, hence -O0.
set(node_depends ${REZAZ_GENERATED_DIR}/rezaz/api/metadata/declared_tag_types.h)
rezaz_precompile(precompiled HEADERS precompiled.h)
rezaz_precompile(precompiled_test HEADERS precompiled.h precompiled_test.h FLAGS -O0)
rezaz_precompile(precompiled_node HEADERS precompiled.h precompiled_node.h DEPENDS ${node_depends})
rezaz_precompile(precompiled_node_test HEADERS precompiled.h precompiled_test.h precompiled_node.h FLAGS -O0
  DEPENDS ${node_depends})

function(rezaz_use_precompiled target name)
  set(pch ${PROJECT_BINARY_DIR}/${name}.pch)
  target_compile_options(${target} PRIVATE ${REZAZ_FLAGS_${name}} "SHELL:-include-pch ${name}.pch")
  add_dependencies(${target} ${name})
  get_target_property(sources ${target} SOURCES)
  set_property(SOURCE ${sources} APPEND PROPERTY OBJECT_DEPENDS ${pch})
endfunction()
