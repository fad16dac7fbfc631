#include "Editor/EditorMain.h"

int main(int argc, char** argv) {
    return BrelkEngine::Editor::EditorMain(argc, argv);
}
