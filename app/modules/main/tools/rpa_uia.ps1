# Tells which control lies at a point, where uia.exe is missing.
. "$PSScriptRoot\..\..\..\native\load.ps1"
exit [Uia]::Main($args)
