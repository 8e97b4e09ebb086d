# Writes the source file RESULT with a text that changes whenever one of SOURCES does.
set(digests)
foreach(source IN LISTS SOURCES)
    file(SHA1 ${source} digest)
    string(APPEND digests ${digest})
endforeach()
string(SHA1 digest "${digests}")
string(SUBSTRING ${digest} 0 8 version)
file(WRITE ${RESULT} "namespace renderer {\nextern const char shaderVersion[] = \"${version}\";\n}\n")
