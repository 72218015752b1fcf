# For the CMakeLists.txt of a product, which says rezaz_sensor_tuning() for each camera sensor and rezaz_tuning_file()
# for what it has beyond that; README.md has the rules.

set(REZAZ_TUNING_DIR ${CMAKE_CURRENT_LIST_DIR})
file(GLOB REZAZ_COMMON_TUNING CONFIGURE_DEPENDS ${REZAZ_TUNING_DIR}/blocks/*.textproto)

# rezaz_sensor_tuning(sensor tree...)
# All that a camera sensor needs: the common trees, for which those that are given may stand in, and the common ones for
# videos and HLG.
function(rezaz_sensor_tuning sensor)
  rezaz_tuning_file(sensor${sensor} USECASE ${sensor} 0 0 TEXTS ${REZAZ_COMMON_TUNING} ${ARGN})
  rezaz_tuning_file(sensor${sensor}_video USECASE ${sensor} FULL_16_9_1080P_30FPS VIDEO_RECORDING
                    TEXTS ${REZAZ_TUNING_DIR}/video/ztnr.textproto)
  rezaz_tuning_file(sensor${sensor}_hlg USECASE ${sensor} FULL_4_3_FULL_15_30FPS VIEWFINDER_BT2020_HLG
                    TEXTS ${REZAZ_TUNING_DIR}/hlg/clut.textproto ${REZAZ_TUNING_DIR}/hlg/gamma.textproto
                          ${REZAZ_TUNING_DIR}/hlg/rgb_yuv_conversion.textproto)
  rezaz_tuning_file(sensor${sensor}_golden_sensor_factory_calibration_data GOLDEN ${sensor}
                    TEXTS ${REZAZ_TUNING_DIR}/golden_module.textproto)
endfunction()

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
