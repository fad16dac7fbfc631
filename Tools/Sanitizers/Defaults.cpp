// Linked into every program of a sanitizer build, so that the suppressions in this folder apply however it is started.

extern "C" const char* __tsan_default_options() {
    return "second_deadlock_stack=1 suppressions='" SUPPRESSIONS_FOLDER "/thread.supp'";
}
