#pragma once

#include "Classes/GUI/Widget.h"

namespace BrelkEngine {

class Package;

namespace Editor {

enum AssetNodeKind {
    ASSETNODE_FOLDER = 2,  ///< on disk or inside a package
    ASSETNODE_PACKAGE = 3, ///< the package file itself
    ASSETNODE_SEARCH = 4,  ///< the path is a search pattern
};

/// Attached to the nodes of the asset browser's folder tree.
class AssetNodeInfo : public Object {
public:
    /// Set for a package's node and every node below it.
    std::shared_ptr<Package> package;
    AssetNodeKind kind = ASSETNODE_FOLDER;

    /// Absolute. Inside a package it is the package file's path followed by the names down to the node.
    WString path;

    /// False while a placeholder stands for the node's kids.
    bool listed = false;
};

/// Null for a placeholder or a null node.
inline std::shared_ptr<AssetNodeInfo> GetNodeInfo(const std::shared_ptr<Widget>& node) {
    return node ? Cast<AssetNodeInfo>(node->GetAttachedObject()) : nullptr;
}

inline bool IsDiskFolder(const std::shared_ptr<Widget>& node) {
    const auto info = GetNodeInfo(node);
    return info && info->kind == ASSETNODE_FOLDER && !info->package;
}

} // namespace Editor
} // namespace BrelkEngine
