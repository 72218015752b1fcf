# The shared libraries of the product, linked from the objects of their folders (tools/folders.py says which).

# Another product's library is the tablet's with other factory functions. Objects come before archives, so the tablet's
# are never pulled in.
foreach(product ${REZAZ_PRODUCTS})
  list(APPEND REZAZ_MEMBERS_${product}_library ${REZAZ_MEMBERS_rezaz_hwl_library})
endforeach()

foreach(library ${REZAZ_SHARED_LIBRARIES})
  set(objects)
  set(uses)
  foreach(member ${REZAZ_MEMBERS_${library}})
    list(APPEND objects $<TARGET_OBJECTS:${member}>)
    list(APPEND uses ${REZAZ_USES_${member}})
  endforeach()
  add_library(${library} SHARED ${objects})
  rezaz_product_links(links ${library} ${uses})
  list(REMOVE_ITEM links rezaz_hwl_library)
  # The platform takes only header-only records from the base library, which in turn calls the platform.
  if(library STREQUAL "platform_android")
    set(links)
  endif()
  target_link_libraries(${library} PRIVATE ${links} outside_libraries)
  # What each frame calls stands side by side and so touches few pages. The other linker cannot order functions.
  # A sanitizer's run time comes with the program, so only the plain build can insist on finding every symbol.
  if(NOT REZAZ_VARIANT)
    target_link_options(${library} PRIVATE -fuse-ld=lld LINKER:--symbol-ordering-file=${REZAZ_PREVIEW}/functions.txt
      LINKER:--no-warn-symbol-ordering LINKER:-z,defs)
  endif()
endforeach()

# The loader calls the choosers of the row loops' variants while it relocates, so they must need no other symbol.
target_link_options(imaging_driver PRIVATE LINKER:-Bsymbolic-functions)

# Everything that a program needs beside it to load the tablet's camera; another product needs PRODUCT_library too.
add_custom_target(camera_library)
set(tablet_libraries ${REZAZ_SHARED_LIBRARIES})
foreach(product ${REZAZ_PRODUCTS})
  list(REMOVE_ITEM tablet_libraries ${product}_library)
endforeach()
add_dependencies(camera_library ${tablet_libraries})

function(rezaz_camera_library target name)
  set(exports ${PROJECT_SOURCE_DIR}/cmake/camera_library.exports)
  set_target_properties(${target} PROPERTIES OUTPUT_NAME ${name})
  set_property(TARGET ${target} APPEND PROPERTY LINK_DEPENDS ${exports})
  # Protobuf keeps pointers to the descriptors of loaded messages for good, so the library must never be unmapped.
  target_link_options(${target} PRIVATE LINKER:--version-script=${exports} LINKER:-z,nodelete)
endfunction()

rezaz_camera_library(rezaz_hwl_library rezaz_hwl)
foreach(product ${REZAZ_PRODUCTS})
  rezaz_camera_library(${product}_library rezaz_hwl_${product})
endforeach()
