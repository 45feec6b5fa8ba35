; The user's recordings and films lie in folders beside the program. By default an update, like an uninstall, deletes
; whatever it finds there: this removes the program alone.
!macro customRemoveFiles
  SetOutPath $TEMP
  RMDir /r "$INSTDIR\locales"
  RMDir /r "$INSTDIR\resources"
  Delete "$INSTDIR\*.*"
  RMDir "$INSTDIR"
!macroend
