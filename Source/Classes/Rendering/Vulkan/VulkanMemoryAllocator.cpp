// The allocator is a header-only library; this is the one place where its code is compiled.
#define VMA_IMPLEMENTATION
#include <vk_mem_alloc.h>
