#include "Hub/Launcher.h"

int main() {
    return BrelkEngine::Hub::RunLauncher();
}
