// Runs a helper program in Windows' own .NET runtime, of which wine starts none by itself. It lies where that runtime
// lies, and goes by its own name; called powershell, by that of the script which it gets. Scripts without a program of
// their own are left to ScriptCalls.
#include <stdio.h>
#include <windows.h>

typedef int (*RunProgram)(int count, const WCHAR **arguments);

int wmain(int count, WCHAR **given) {
  WCHAR folder[MAX_PATH], library[MAX_PATH], program[MAX_PATH], settings[MAX_PATH];
  GetModuleFileNameW(NULL, folder, MAX_PATH);
  WCHAR scriptCalls[] = L"ScriptCalls.exe";
  WCHAR *name = wcsrchr(folder, '\\') + 1;
  name[-1] = 0;
  int own = 1;
  if (lstrcmpiW(name, L"powershell.exe") == 0) {
    while (own < count && lstrcmpiW(given[own], L"-File") != 0) own++;
    int isHelper = own + 1 < count && wcsstr(given[own + 1], L"\\rpa_") != NULL;
    name = isHelper ? wcsrchr(given[own + 1], '\\') + 1 : scriptCalls;
    own = isHelper ? own + 2 : 1;
  }
  *wcsrchr(name, '.') = 0;
  swprintf(library, MAX_PATH, L"%ls\\host\\fxr\\2.0.0\\hostfxr.dll", folder);
  swprintf(program, MAX_PATH, L"%ls\\helpers\\%ls.exe", folder, name);
  swprintf(settings, MAX_PATH, L"%ls\\helpers\\runtime.json", folder);
  const WCHAR *arguments[32] = {L"dotnet", L"exec", L"--runtimeconfig", settings, program};
  int all = 5;
  while (own < count && all < 32) arguments[all++] = given[own++];
  RunProgram run = (RunProgram)GetProcAddress(LoadLibraryW(library), "hostfxr_main");
  return run ? run(all, arguments) : 1;
}
