#pragma once

#include "Classes/Core/String.h"

#include <functional>
#include <map>
#include <memory>
#include <string>

namespace BrelkEngine {

class Buffer;
class FileSet;

/// Names the files that go with a document: its buffer, its material library, its pictures. They lie beside the
/// document, or beside the file that a linked one leads to. What belongs to another file keeps its name and contents.
class Companions {
public:
    explicit Companions(const WString& document);

    /// The name for a part that only the document uses, such as its buffer: NAME.EXTENSION if that is free or the
    /// document's own, else the first such name with a number.
    WString ChoosePart(const WString& extension) const;
    WString GetPath(const WString& name) const;

    /// Gives the text that the ".meta" file of the picture at that path would have if a save wrote it.
    using SettingsReader = std::function<std::string(const WString& picture)>;

    /// Adds a picture to a save unless a file beside the document holds the same bytes, and gives its name: `name`, or
    /// one with a number where that is taken. Empty when it cannot be written. `settings`, if any, go to a ".meta" file
    /// beside it. Pictures with other settings do not count as the same.
    WString AddPicture(FileSet& files, const WString& name, const std::shared_ptr<Buffer>& bytes,
                       const std::string& settings = {}, const SettingsReader& readSettings = {});

private:
    struct Occupant {
        WString name;
        std::shared_ptr<Buffer> pending = nullptr; ///< What the present save will write.
        std::string settings = {};                 ///< Of a pending picture.
        bool shadowed = false;                     ///< Also, or only, in the folder of the link to the document.
    };

    /// Null when no file has the name, in any letter case.
    const Occupant* FindOccupant(const WString& name) const;
    bool Holds(const Occupant& occupant, const Buffer& bytes) const;

    WString document, folder;
    std::map<WString, Occupant> occupants; // by the name in lower case
};

/// Whether a save of the document may replace or delete a file beside it: it is no link, and empty or used by the
/// document alone. The document's present contents decide, so ask before they are replaced.
bool BelongsTo(const WString& file, const WString& document);

/// Whether ChoosePart() gives such names to a save of the document.
bool IsNamedAsPart(const WString& file, const WString& document, const WString& extension);

/// Another document of the same folder that loads `file`; or empty. Reads those that could.
WString FindOtherUser(const WString& file, const WString& document);

} // namespace BrelkEngine
