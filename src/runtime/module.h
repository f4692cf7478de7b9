// Modules that are loaded at run time.
#pragma once

#include <string>

namespace h264 {

// The folder of the library's own file with its final separator: where its modules are looked for.
std::string module_folder();

// One per loaded module, which is freed with its loader.
class ModuleLoader {
 public:
  ModuleLoader() = default;
  ModuleLoader(const ModuleLoader&) = delete;
  ModuleLoader& operator=(const ModuleLoader&) = delete;
  ~ModuleLoader() { Unload(); }

  // Loads `base_path` + "." + `extension` ("so" when null) in place of the module held before.
  bool Load(const std::string& base_path, const char* extension = nullptr);
  void* GetSymbol(const char* name);  // null: no such entry
  void Unload();

  bool loaded() const { return handle_ != nullptr; }
  const std::string& path() const { return path_; }        // of the module loaded last
  const std::string& message() const { return message_; }  // the system's text for the last failure

 private:
  void* handle_ = nullptr;
  std::string path_;
  std::string message_;
};

}  // namespace h264
