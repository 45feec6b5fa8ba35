# Makes the classes of the helper programs known to a script: from a built program, which takes a moment, else from
# their sources, which takes seconds.
$ErrorActionPreference = 'Stop'
foreach ($folder in "$PSScriptRoot\..\..\native_bin", "$PSScriptRoot\bin") {
  $program = "$folder\replay.exe"
  if (-not (Test-Path -LiteralPath $program)) { continue }
  try {
    [void][Reflection.Assembly]::LoadFrom((Resolve-Path -LiteralPath $program).ProviderPath)
    return
  } catch {
    # A damaged or blocked program: the next one, or the sources.
  }
}
$sources = Get-ChildItem -LiteralPath $PSScriptRoot -Filter *.cs
# PowerShell 7 refers to all that they need by itself, and to none of it once another is named.
$references = if ($PSVersionTable.PSEdition -eq 'Core') { @{} } else { @{ ReferencedAssemblies = 'System.Core' } }
Add-Type -Path $sources.FullName -IgnoreWarnings @references
