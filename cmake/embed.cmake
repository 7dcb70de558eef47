# Embeds the JavaScript sources of each extension: extensions/NAME/*.js become the table NAME_scripts of runtime/script_source.h.
#
# A folder's `scripts.txt` lists its sources in the order of evaluation, one a line: FILE [SPECIFIER] or FILE : GLOBALS.
# A source with a specifier is a built-in module, imported under that name; the others are evaluated at start-up, or if they
# have globals, when one of these is first touched (see runtime/script_source.h).
if(CMAKE_SCRIPT_MODE_FILE)
  file(STRINGS ${FOLDER}/scripts.txt lines REGEX "^[^#]")
  set(scripts "")
  set(modules "")
  foreach(line ${lines})
    separate_arguments(words UNIX_COMMAND "${line}")
    list(GET words 0 name)
    file(READ ${FOLDER}/${name} text HEX)
    string(REGEX REPLACE "(..)" "0x\\1," bytes "${text}")
    string(MAKE_C_IDENTIFIER "${name}" identifier)
    string(APPEND data "static constexpr char ${identifier}[] = {${bytes}0};\n")
    list(LENGTH words count)
    if(line MATCHES " : (.*)")
      string(APPEND scripts "    {\"${name}\", {${identifier}, sizeof ${identifier} - 1}, \"${CMAKE_MATCH_1}\"},\n")
    elseif(count GREATER 1)
      list(GET words 1 specifier)
      string(APPEND modules "    {\"${specifier}\", {${identifier}, sizeof ${identifier} - 1}},\n")
    else()
      string(APPEND scripts "    {\"${name}\", {${identifier}, sizeof ${identifier} - 1}},\n")
    endif()
  endforeach()
  file(WRITE ${OUTPUT} "#include \"runtime/script_source.h\"\n\n${data}\nnamespace quillmere {\nextern const ScriptSource ${EXTENSION}_scripts[] = {\n${scripts}    {}};\nextern const ScriptSource ${EXTENSION}_modules[] = {\n${modules}    {}};\n}\n")
  return()
endif()

file(GLOB lists CONFIGURE_DEPENDS extensions/*/scripts.txt)
foreach(list ${lists})
  get_filename_component(folder ${list} DIRECTORY)
  get_filename_component(name ${folder} NAME)
  file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.js)
  set(output ${CMAKE_BINARY_DIR}/embedded/${name}.cpp)
  add_custom_command(OUTPUT ${output}
    COMMAND ${CMAKE_COMMAND} -DFOLDER=${folder} -DEXTENSION=${name} -DOUTPUT=${output} -P ${CMAKE_SOURCE_DIR}/cmake/embed.cmake
    DEPENDS ${list} ${sources} ${CMAKE_SOURCE_DIR}/cmake/embed.cmake)
  list(APPEND extensions_GENERATED ${output})
endforeach()
