# The libraries from outside. Every folder may use them all; the linker keeps those that are called.

find_package(absl REQUIRED)
find_package(benchmark REQUIRED)
find_package(Eigen3 REQUIRED NO_MODULE)
find_package(GTest REQUIRED)
find_package(Protobuf REQUIRED)
find_package(TBB REQUIRED)
find_program(PYTHON python3 HINTS /usr/bin REQUIRED)

include_directories(SYSTEM ${EIGEN3_INCLUDE_DIR})

add_library(outside_libraries INTERFACE)
target_link_libraries(outside_libraries INTERFACE
  absl::btree absl::flat_hash_map absl::flat_hash_set absl::hash absl::str_format absl::strings absl::synchronization
  absl::time protobuf::libprotobuf exif fmt jpeg yuv z ${CMAKE_DL_LIBS})
