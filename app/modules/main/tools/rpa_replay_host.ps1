# Finds, clicks and captures for a replay, where replay.exe is missing.
. "$PSScriptRoot\..\..\..\native\load.ps1"
exit [Replay]::Main($args)
