foreach ($name in (Import-PowerShellDataFile "$PSScriptRoot\Programs.psd1").AliasesToExport) {
  $file = [IO.Path]::ChangeExtension($name, 'exe')
  $places = $env:PATH -split ';' | ForEach-Object { "$_\$file" }
  $path = $places | Where-Object { [IO.File]::Exists($_) } | Select-Object -First 1
  if ($path) { Set-Alias $name $path }
}
Export-ModuleMember -Alias *
