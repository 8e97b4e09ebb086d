# Writes HEADER with a number that changes whenever one of SOURCES does.
set(digests)
foreach(source IN LISTS SOURCES)
    file(SHA1 ${source} digest)
    string(APPEND digests ${digest})
endforeach()
string(SHA1 digest "${digests}")
string(SUBSTRING ${digest} 0 8 version)
file(WRITE ${HEADER} "#pragma once\n\nconstexpr char shaderVersion[] = \"${version}\";\n")
