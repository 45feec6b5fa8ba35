# paste-text
$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
Add-Type -AssemblyName System.Windows.Forms
$text = [Text.Encoding]::Unicode.GetString([Convert]::FromBase64String(-join $input))
[System.Windows.Forms.Clipboard]::SetText($text)
[System.Windows.Forms.SendKeys]::SendWait('^v')
