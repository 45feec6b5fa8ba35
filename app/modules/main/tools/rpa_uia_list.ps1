# Lists the controls of windows once.
. "$PSScriptRoot\..\..\..\native\load.ps1"
exit [ControlList]::Main($args)
