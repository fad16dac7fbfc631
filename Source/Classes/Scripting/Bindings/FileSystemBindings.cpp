#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Process.h"
#include "Classes/Files/Web.h"
#include "Classes/GUI/Shell.h"
#include "Classes/Scripting/Binding.h"

namespace BrelkEngine::Lua {

void BindFileSystem() {
    Function("CurrentDir", &CurrentDir);
    Function("AppDir", &AppDir);
    Function("GetPath", [](float kind) { return GetPath(Round(kind)); });
    Constants({BRELK_CONSTANT(PATH_DESKTOP), BRELK_CONSTANT(PATH_DOCUMENTS), BRELK_CONSTANT(PATH_PROGRAMDATA)});

    Function("ExtractExt", &ExtractExt);
    Function("StripDir", &StripDir);
    Function("StripExt", &StripExt);

    Function("FileType", &FileType, true);
    Function("FileSize", &FileSize, true);
    Function("FileTime", &FileTime, true);
    Function("LoadDir", &LoadDir, true);
    Function("CreateDir", &CreateDir, false);
    Function("DeleteDir", [](const WString& path) { DeleteDir(path, false); });
    Function("DeleteFile", [](const WString& path) { DeleteFile(path); });
    Function("CreateFile", &CreateFile);
    Function("CopyFile",
             [](const WString& source, const WString& destination) { return CopyFile(source, destination); });
    Function("CopyDir", &CopyDir, true);

    Function("ReadFile", &ReadFile, LOAD_DEFAULT);
    Function("WriteFile", &WriteFile);
    Function("OpenFile", &OpenFile);

    Function("FetchUrl", &FetchUrl);
    Function("DownloadFile",
             [](const WString& url, const WString& destination) { return DownloadFile(url, destination); });
    Function("Command", &Command, nullptr);

    Class<Process>("ProcessClass").Method("Wait", &Process::Wait).Method("Close", &Process::Close);
    Function("CreateProcess", Overload<const WString&, const WString&>(&CreateProcess), "");
}

} // namespace BrelkEngine::Lua
