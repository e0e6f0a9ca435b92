// Built as two libraries that export the same names, like plug-ins of one developer.

#define EXPORT extern "C" __attribute__((visibility("default")))

EXPORT const char* OwnName() { return TWIN_NAME; }
EXPORT const char* CallOwnName() { return OwnName(); }
