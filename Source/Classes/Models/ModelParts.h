#pragma once

#include "Classes/Core/Json.h"

#include <memory>
#include <set>
#include <unordered_map>
#include <vector>

namespace BrelkEngine {

class Entity;
class Model;
class ModelBase;

/// Matches the records of a scene file with the parts that model files bring along. See Model::partNumber.
class ModelParts {
public:
    /// For a save: false when another entity has already been written as that part of the instance `root`.
    bool Claim(const Model& root, int number) { return written.emplace(&root, number).second; }

    /// For a save: the file by whose path a model is written. Null for any other, and for one that is not in the save.
    void NoteFile(const Model& model, const std::shared_ptr<ModelBase>& file) { files[&model] = file; }
    std::shared_ptr<ModelBase> GetFile(const Model& model) const {
        const auto entry = files.find(&model);
        return entry == files.end() ? nullptr : entry->second.lock();
    }

    /// What a new instance has brought, by number, and the instance's record.
    struct Offered {
        std::vector<std::shared_ptr<Model>> parts;
        const Json* record = nullptr;
    };

    /// For a load: sets what Take() chooses from, and returns what was set before.
    Offered Offer(Offered instance);

    /// Removes and returns the part that a record below `parent` describes, or null.
    std::shared_ptr<Model> Take(const Json& record, const std::shared_ptr<Entity>& parent);

private:
    std::set<std::pair<const Model*, int>> written;
    std::unordered_map<const Model*, std::weak_ptr<ModelBase>> files;
    Offered offered;
};

} // namespace BrelkEngine
