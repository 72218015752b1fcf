# The shared libraries of the product, linked from the objects of their folders (tools/folders.py says which).

foreach(library ${REZAZ_SHARED_LIBRARIES})
  set(objects)
  set(uses)
  foreach(member ${REZAZ_MEMBERS_${library}})
    list(APPEND objects $<TARGET_OBJECTS:${member}>)
    list(APPEND uses ${REZAZ_USES_${member}})
  endforeach()
  add_library(${library} SHARED ${objects})
  rezaz_product_links(links ${library} ${uses})
  # The platform takes only header-only records from the base library, which in turn calls the platform.
  if(library STREQUAL "platform_android")
    set(links)
  endif()
  target_link_libraries(${library} PRIVATE ${links} outside_libraries)
  # A sanitizer's run time comes with the program, so only the plain build can insist on finding every symbol.
  if(NOT REZAZ_SANITIZE)
    target_link_options(${library} PRIVATE LINKER:-z,defs)
  endif()
endforeach()

# Everything that a program needs beside it to load the camera.
add_custom_target(camera_library)
if(REZAZ_SHARED_LIBRARIES)
  add_dependencies(camera_library ${REZAZ_SHARED_LIBRARIES})
endif()

if(TARGET rezaz_hwl_library)
  set(exports ${PROJECT_SOURCE_DIR}/cmake/camera_library.exports)
  set_target_properties(rezaz_hwl_library PROPERTIES OUTPUT_NAME rezaz_hwl LINK_DEPENDS ${exports})
  # Protobuf keeps pointers to the descriptors of loaded messages for good, so the library must never be unmapped.
  target_link_options(rezaz_hwl_library PRIVATE LINKER:--version-script=${exports} LINKER:-z,nodelete)
endif()
