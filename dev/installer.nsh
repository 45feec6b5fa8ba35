; The user's recordings and films lie in folders beside the program. By default an update, like an uninstall, deletes
; whatever it finds there: this removes the program alone.
!macro customRemoveFiles
  SetOutPath $TEMP
  RMDir /r "$INSTDIR\resources.old"
  ${if} ${isUpdated}
  ${andIf} ${FileExists} "$INSTDIR\resources\*.*"
    ; Windows moves no folder of which a file is in use. Then the old version stays whole.
    ClearErrors
    Rename "$INSTDIR\resources" "$INSTDIR\resources.old"
    ${if} ${errors}
      Abort `Can't rename "$INSTDIR\resources": a file in it is in use.`
    ${endIf}
  ${endIf}
  RMDir /r "$INSTDIR\resources.old"
  RMDir /r "$INSTDIR\resources"
  RMDir /r "$INSTDIR\locales"
  Delete "$INSTDIR\*.*"
  RMDir "$INSTDIR"
!macroend

; The updater keeps a whole installer there, in the folder of each account that has updated the program.
!macro customUnInstall
  ${ifNot} ${isUpdated}
    ${if} $installMode == "all"
      SetShellVarContext current
    ${endIf}
    RMDir /r "$LOCALAPPDATA\velquor-desktop-updater"
    ${if} $installMode == "all"
      SetShellVarContext all
    ${endIf}
  ${endIf}
!macroend
