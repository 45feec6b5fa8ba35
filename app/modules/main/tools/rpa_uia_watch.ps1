# Lists the controls of windows as often as it is asked.
. "$PSScriptRoot\..\..\..\native\load.ps1"
exit [ControlWatch]::Main($args)
