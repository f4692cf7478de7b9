#include "runtime/module.h"

#include <dlfcn.h>
#include <stdlib.h>

#include <climits>
#include <cstring>

namespace h264 {

namespace {

// Found out while the library is loaded: a relative name means nothing once the host changes its folder. An
// array, which needs no destructor: a host's global objects may still code when the library's are gone.
struct OwnFolder {
  char path[PATH_MAX];

  OwnFolder() {
    Dl_info info{};
    const bool known =
        dladdr(reinterpret_cast<void*>(&module_folder), &info) && realpath(info.dli_fname, path);
    // A program found through PATH is known by its bare name only.
    if (!known && !realpath("/proc/self/exe", path)) std::strcpy(path, "/");
    std::strrchr(path, '/')[1] = 0;
  }
};
const OwnFolder own_folder_at_load;

}  // namespace

std::string module_folder() { return own_folder_at_load.path; }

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
