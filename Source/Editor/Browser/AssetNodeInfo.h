#pragma once

#include "Classes/Core/Object.h"

namespace BrelkEngine {

class Package;

namespace Editor {

enum AssetNodeKind {
    ASSETNODE_FOLDER = 2,  ///< on disk or inside a package
    ASSETNODE_PACKAGE = 3, ///< the package file itself
    ASSETNODE_SEARCH = 4,  ///< the path is a search pattern
};

/// Attached to every node of the asset browser's folder tree.
class AssetNodeInfo : public Object {
public:
    bool IsDiskFolder() const { return kind == ASSETNODE_FOLDER && !package; }

    /// Set for a package's node and every node below it.
    std::shared_ptr<Package> package;
    AssetNodeKind kind = ASSETNODE_FOLDER;

    /// Absolute. Inside a package it is the package file's path followed by the names down to the node.
    WString path;

    /// False while a placeholder stands for the node's kids.
    bool listed = false;
};

} // namespace Editor
} // namespace BrelkEngine
