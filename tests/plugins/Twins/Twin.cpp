// Two libraries with the same names inside, as plug-ins of one maker have them.

#define EXPORT extern "C" __attribute__((visibility("default")))

EXPORT const char* OwnName() { return TWIN_NAME; }
EXPORT const char* AskOwnName() { return OwnName(); }
