// Runs a helper program of the same name in Windows' own .NET runtime, of which wine starts none by itself. It lies
// where that runtime lies.
#include <stdio.h>
#include <windows.h>

typedef int (*RunProgram)(int count, const WCHAR **arguments);

int wmain(int count, WCHAR **given) {
  WCHAR folder[MAX_PATH], library[MAX_PATH], program[MAX_PATH], settings[MAX_PATH];
  GetModuleFileNameW(NULL, folder, MAX_PATH);
  WCHAR *name = wcsrchr(folder, '\\') + 1;
  name[-1] = 0;
  swprintf(library, MAX_PATH, L"%ls\\host\\fxr\\2.0.0\\hostfxr.dll", folder);
  swprintf(program, MAX_PATH, L"%ls\\helpers\\%ls", folder, name);
  swprintf(settings, MAX_PATH, L"%ls\\helpers\\runtime.json", folder);
  const WCHAR *arguments[32] = {L"dotnet", L"exec", L"--runtimeconfig", settings, program};
  int own = 5;
  for (int i = 1; i < count && own < 32; i++) arguments[own++] = given[i];
  RunProgram run = (RunProgram)GetProcAddress(LoadLibraryW(library), "hostfxr_main");
  return run ? run(own, arguments) : 1;
}
