; The setup program: installs for this user without a question, and starts the application unless it was given /S.
; It ends with code 2 when it has changed nothing. The user's data lies elsewhere and is never touched.
!include program.nsh
SetCompressor /SOLID ${COMPRESSION}
!include LogicLib.nsh

!define FOLDER "$LOCALAPPDATA\Programs\${APP_ID}"
; Where a version is unpacked, and where the one before waits until the new one has its place. No application id holds
; a "~". What a setup leaves there that was cut off goes with the next one.
!define COMING "${FOLDER}~coming"
!define FORMER "${FOLDER}~former"
!define START "$INSTDIR\${EXECUTABLE}.exe"
!define UNINSTALLER "$INSTDIR\Uninstall ${EXECUTABLE}.exe"
!define REGISTERED "Software\Microsoft\Windows\CurrentVersion\Uninstall\${APP_ID}"

!define QUITS_WITHIN_MS 30000
!define LETS_GO_WITHIN_TRIES 40
!define TRY_EVERY_MS 250
!define ERROR_ALREADY_EXISTS 183

OutFile packed.exe
UninstallIcon icon.ico
BrandingText "${PRODUCT_NAME} ${VERSION}"
AllowSkipFiles off
AutoCloseWindow true
ShowInstDetails nevershow
ShowUninstDetails nevershow
Page instfiles
UninstPage uninstConfirm
UninstPage instfiles

!macro GiveUp reason
  MessageBox MB_ICONEXCLAMATION "${reason}" /SD IDOK
  SetErrorLevel 2
  Quit
!macroend

!macro Begin
  ; The version that we end may start an update that it has downloaded.
  System::Call 'kernel32::CreateMutexW(p 0, i 0, w "${APP_ID}-setup") p .r0 ?e'
  Pop $0
  ${If} $0 = ${ERROR_ALREADY_EXISTS}
    !insertmacro GiveUp "${PRODUCT_NAME} 的安装程序已在运行，请等待它完成。"
  ${EndIf}
  ; Whatever the command line names: this folder is deleted with all that it holds.
  StrCpy $INSTDIR "${FOLDER}"
  SetOutPath $TEMP
!macroend

; Gives a version's folder another name, in one step that either works or changes nothing. A program that still runs
; holds it, and so does whoever looks through new files.
!macro Move from to
  StrCpy $1 0
  ${Do}
    ClearErrors
    ${If} ${FileExists} "${from}\${NODE}"
      FileOpen $0 "${from}\${NODE}" a ; a program that runs cannot be opened for writing
      FileClose $0
    ${EndIf}
    ${IfNot} ${Errors}
      Rename "${from}" "${to}"
      ${IfNotThen} ${Errors} ${|} ${Break} ${|}
    ${EndIf}
    IntOp $1 $1 + 1
    ${If} $1 >= ${LETS_GO_WITHIN_TRIES}
      Rename "${FORMER}" $INSTDIR
      RMDir /r "${COMING}"
      !insertmacro GiveUp "${PRODUCT_NAME} 仍在运行，或它的文件正被占用，因此没有做任何更改。$\n请退出它或重启电脑后再试。"
    ${EndIf}
    Sleep ${TRY_EVERY_MS}
  ${Loop}
!macroend

!macro MoveInstalledAside
  ${If} ${FileExists} "$INSTDIR\*.*"
    DetailPrint "正在退出 ${PRODUCT_NAME}…"
    SetDetailsPrint none
    nsExec::Exec /TIMEOUT=${QUITS_WITHIN_MS} '"$INSTDIR\${NODE}" "$INSTDIR\${ENTRY}" --quit'
    Pop $0
    RMDir /r "${FORMER}"
    !insertmacro Move $INSTDIR "${FORMER}"
    SetDetailsPrint both
  ${EndIf}
!macroend

; By the name that they were made with: a later version may have another.
!macro DeleteShortcuts
  ReadRegStr $0 HKCU "${REGISTERED}" ShortcutName
  Delete "$SMPROGRAMS\$0.lnk"
  Delete "$DESKTOP\$0.lnk"
!macroend

Function .onInit
  !insertmacro Begin
FunctionEnd

Section
  DetailPrint "正在安装 ${PRODUCT_NAME}…"
  SetDetailsPrint none
  RMDir /r "${COMING}"
  StrCpy $INSTDIR "${COMING}"
  SetOutPath $INSTDIR
  File /r application\*
  WriteUninstaller "${UNINSTALLER}"
  File "/oname=${START}" start.exe
  StrCpy $INSTDIR "${FOLDER}"
  SetOutPath $PROFILE ; the working folder cannot be renamed
  !insertmacro MoveInstalledAside
  !insertmacro Move "${COMING}" $INSTDIR

  !insertmacro DeleteShortcuts
  CreateDirectory $SMPROGRAMS
  CreateShortcut "$SMPROGRAMS\${SHORTCUT}.lnk" "${START}"
  CreateShortcut "$DESKTOP\${SHORTCUT}.lnk" "${START}"

  WriteRegStr HKCU "${REGISTERED}" DisplayName "${DISPLAY_NAME}"
  WriteRegStr HKCU "${REGISTERED}" DisplayVersion "${VERSION}"
  WriteRegStr HKCU "${REGISTERED}" DisplayIcon "${START}"
  WriteRegStr HKCU "${REGISTERED}" InstallLocation $INSTDIR
  WriteRegStr HKCU "${REGISTERED}" ShortcutName "${SHORTCUT}"
  WriteRegStr HKCU "${REGISTERED}" UninstallString '"${UNINSTALLER}"'
  WriteRegStr HKCU "${REGISTERED}" QuietUninstallString '"${UNINSTALLER}" /S'
  WriteRegDWORD HKCU "${REGISTERED}" NoModify 1
  WriteRegDWORD HKCU "${REGISTERED}" NoRepair 1
  SectionGetSize 0 $0
  WriteRegDWORD HKCU "${REGISTERED}" EstimatedSize $0

  RMDir /r "${FORMER}"
  ${IfNot} ${Silent}
    Exec '"${START}"'
  ${EndIf}
SectionEnd

; A full disk, for instance
Function .onInstFailed
  SetOutPath $TEMP
  RMDir /r "${COMING}"
FunctionEnd

Function un.onInit
  !insertmacro Begin
FunctionEnd

Section Uninstall
  !insertmacro MoveInstalledAside
  !insertmacro DeleteShortcuts
  RMDir /r "${FORMER}"
  RMDir /r "${COMING}"
  DeleteRegKey HKCU "${REGISTERED}"
SectionEnd
