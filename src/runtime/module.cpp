#include "runtime/module.h"

#include <dlfcn.h>
#include <stdlib.h>

namespace h264 {

namespace {

std::string own_folder() {
  Dl_info info{};
  char* path = nullptr;
  if (dladdr(reinterpret_cast<void*>(&own_folder), &info)) path = realpath(info.dli_fname, nullptr);
  // A program found through PATH is known by its bare name only.
  if (!path) path = realpath("/proc/self/exe", nullptr);
  std::string folder = path ? path : "/";
  free(path);
  return folder.erase(folder.rfind('/') + 1);
}

// Found out while the library is loaded: a relative name means nothing once the host changes its folder.
const std::string own_folder_at_load = own_folder();

}  // namespace

const std::string& module_folder() { return own_folder_at_load; }

bool ModuleLoader::Load(const std::string& base_path, const char* extension) {
  Unload();
  path_.clear();
  message_.clear();
  const std::string path = base_path + "." + (extension ? extension : "so");
  handle_ = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (handle_) {
    path_ = path;
  } else {
    message_ = dlerror();
  }
  return loaded();
}

void* ModuleLoader::GetSymbol(const char* name) {
  if (!handle_) return nullptr;
  void* symbol = dlsym(handle_, name);
  if (!symbol) {
    const char* reason = dlerror();
    message_ = reason ? reason : "the entry is null";
  }
  return symbol;
}

void ModuleLoader::Unload() {
  if (handle_) dlclose(handle_);
  handle_ = nullptr;
}

}  // namespace h264
