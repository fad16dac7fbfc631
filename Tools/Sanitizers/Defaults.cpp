// Linked into every program of a sanitizer build, so that the suppressions in this folder apply however it is started.

extern "C" const char* __tsan_default_options() {
    return "second_deadlock_stack=1 suppressions='" SUPPRESSIONS_FOLDER "/thread.supp'";
}

extern "C" const char* __lsan_default_options() {
    return "print_suppressions=0 suppressions='" SUPPRESSIONS_FOLDER "/leak.supp'";
}

extern "C" const char* __ubsan_default_options() {
    return "print_stacktrace=1";
}
