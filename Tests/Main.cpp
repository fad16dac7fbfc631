#include "Tests/Support/Isolation.h"

#include <gmock/gmock.h>

int main(int argc, char** argv) {
    BrelkEngine::Testing::IsolateProcess();
    testing::InitGoogleMock(&argc, argv);
    return RUN_ALL_TESTS();
}
