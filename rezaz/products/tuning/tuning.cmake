# For the CMakeLists.txt of a product; README.md has the rules.

set(REZAZ_TUNING_DIR ${CMAKE_CURRENT_LIST_DIR})
file(GLOB REZAZ_COMMON_TUNING CONFIGURE_DEPENDS ${REZAZ_TUNING_DIR}/blocks/*.textproto)

# rezaz_tuning_file(name USECASE sensor mode use_case TEXTS tree...)
# rezaz_tuning_file(name GOLDEN sensor TEXTS text)
# rezaz_tuning_file(name FALLBACKS TEXTS text)
# Makes bin/tuning/<this folder's name>/<name>.binarypb whenever this folder's library is built.
function(rezaz_tuning_file name)
  cmake_parse_arguments(arg "" "" "TEXTS" ${ARGN})
  get_filename_component(product ${CMAKE_CURRENT_SOURCE_DIR} NAME)
  set(output ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/tuning/${product}/${name}.binarypb)
  file(GLOB scripts ${REZAZ_TUNING_DIR}/*.py)
  file(GLOB schemas ${PROJECT_SOURCE_DIR}/rezaz_iq/z3_shared/protos/*.proto
       ${PROJECT_SOURCE_DIR}/rezaz_iq/z3_shared/ruz/protos/*.proto)
  add_custom_command(OUTPUT ${output}
    COMMAND ${PYTHON} -B ${REZAZ_TUNING_DIR}/compile_tuning.py $<TARGET_FILE:protobuf::protoc> ${output}
            ${arg_UNPARSED_ARGUMENTS} ${arg_TEXTS}
    DEPENDS ${arg_TEXTS} ${scripts} ${schemas}
    WORKING_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR} COMMENT "Compiling the tuning ${product}/${name}" VERBATIM)

  if(NOT TARGET tuning.${product})
    add_custom_target(tuning.${product})
    add_dependencies(rezaz.products.${product} tuning.${product})
  endif()
  target_sources(tuning.${product} PRIVATE ${output})
endfunction()
