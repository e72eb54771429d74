# Sources that the build makes: constants from the tables in data/, and the protobuf messages.
find_program(PYTHON python3 REQUIRED)
find_program(PROTOC protoc REQUIRED)
set(generated_folder ${PROJECT_BINARY_DIR}/generated)
file(MAKE_DIRECTORY ${generated_folder})

set(constant_files base/error_rows.inc json/vocabulary.h module/message_rows.inc)
list(TRANSFORM constant_files PREPEND ${generated_folder}/)
add_custom_command(
  OUTPUT ${constant_files}
  COMMAND ${PYTHON} ${PROJECT_SOURCE_DIR}/tools/make_constants.py ${PROJECT_SOURCE_DIR}/data ${generated_folder}
  DEPENDS tools/make_constants.py data/names.tsv data/messages.tsv)

file(GLOB_RECURSE protos CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR}/platform platform/*.proto)
foreach(proto ${protos})
  string(REPLACE .proto .pb stem ${generated_folder}/${proto})
  add_custom_command(
    OUTPUT ${stem}.cc ${stem}.h
    COMMAND ${PROTOC} --proto_path=${PROJECT_SOURCE_DIR}/platform --cpp_out=${generated_folder} ${proto}
    DEPENDS platform/${proto})
  list(APPEND protobuf_sources ${stem}.cc)
endforeach()

add_custom_target(generated DEPENDS ${constant_files} ${protobuf_sources})
