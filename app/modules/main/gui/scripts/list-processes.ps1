# list-processes
$ProgressPreference = 'SilentlyContinue'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
# None wanted means all.
$wanted = $env:VQR_PIDS -split ',' -ne ''
foreach ($process in Get-Process) {
  if (-not $wanted -or $wanted -contains $process.Id) { "$($process.Id)`t$($process.ProcessName)" }
}
