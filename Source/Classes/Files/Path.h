#pragma once

#include "Classes/Core/String.h"

// Paths use "/". A backslash is accepted as a separator and never produced.

namespace BrelkEngine {

enum SpecialPath { PATH_DESKTOP = 0, PATH_DOCUMENTS = 1, PATH_PROGRAMDATA = 2 };

/// True for "http://", "https://" and "ftp://", in lower case.
bool IsUrl(const WString& path);

/// True for a URL or a path that starts with a separator.
bool IsAbsolutePath(const WString& path);

/// The running executable and its folder.
WString AppPath();
WString AppDir();

/// The working folder, or the URL last given to ChangeDir().
WString CurrentDir();

/// Takes a folder or a URL. Main thread only.
bool ChangeDir(const WString& path);

/// One of the user's folders (a SpecialPath), or empty. PATH_PROGRAMDATA is created when missing.
WString GetPath(int kind);

/// Resolves ".", ".." and the current folder without consulting the disk. Empty when the path climbs above the root.
WString AbsolutePath(const WString& path);

/// The rest of `path` below `base`, with a leading "/"; below the current folder, without one, when `base` is empty.
/// A path that lies elsewhere comes back absolute.
WString RelativePath(const WString& path, const WString& base = {});

/// True when `path` is `folder` or lies below it, once both are absolute. Links are not followed.
bool IsInsideDir(const WString& path, const WString& folder);

/// The path with each name in the letter case found on disk or in a package; empty when one is missing. Slow.
WString FixPathCase(const WString& path);

/// Where reading finds a path: at that place, on disk or in a package; else, if it lies below the current folder, at
/// the same place beside the program. Absolute. A path that leads nowhere stays where it is.
WString FindProgramData(const WString& path);

/// The reverse, for a path that a file is to hold: relative to the nearer of the two folders if it is found there
/// again, else absolute.
WString PortablePath(const WString& path);

/// Turns backslashes into "/" and drops one trailing separator.
WString CleanPath(const WString& path);

/// For "a/b.tar.gz" these give "a", "gz", "b.tar.gz", "a/b.tar" and "b.tar".
WString ExtractDir(const WString& path);
WString ExtractExt(const WString& path);
WString StripDir(const WString& path);
WString StripExt(const WString& path);
WString StripAll(const WString& path);

} // namespace BrelkEngine
