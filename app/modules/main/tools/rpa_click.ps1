# Clicks or drags once.
. "$PSScriptRoot\..\..\..\native\load.ps1"
exit [Click]::Main($args)
