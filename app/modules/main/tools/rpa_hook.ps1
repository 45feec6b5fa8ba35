# Tells of every use of mouse and keyboard, where hook.exe is missing.
. "$PSScriptRoot\..\..\..\native\load.ps1"
exit [Hook]::Main($args)
