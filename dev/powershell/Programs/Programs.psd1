# In wine PowerShell finds no program by its bare name, so it loads this module when it meets one of these.
@{
  ModuleVersion = '1.0'
  RootModule = 'Programs.psm1'
  CmdletsToExport = @()
  FunctionsToExport = @()
  AliasesToExport = @(
    'attrib', 'cmd', 'findstr', 'git', 'icacls', 'node', 'notepad', 'ping', 'powershell', 'python', 'reg', 'robocopy',
    'tar', 'taskkill', 'tasklist', 'whoami', 'xcopy',
    'cmd.exe', 'node.exe', 'powershell.exe', 'taskkill.exe', 'tasklist.exe', 'where.exe'
  )
}
