# Prints a region of the screen, where capture.exe is missing.
. "$PSScriptRoot\..\..\..\native\load.ps1"
exit [Capture]::Main($args)
