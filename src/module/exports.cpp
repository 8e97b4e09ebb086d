// The functions that a host finds in the loaded module by their names.

#define EXPORTED extern "C" [[gnu::visibility("default")]]

// Hosts call it to see that the module is there.
EXPORTED void test() {}
