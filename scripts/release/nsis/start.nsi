; The start program: runs the application under the shipped Node.js without a console, and hands on its arguments.
!include program.nsh
!include FileFunc.nsh
!include LogicLib.nsh

OutFile start.exe
SilentInstall silent

Section
  ${GetParameters} $0
  ; Whatever the application opens inherits the working folder, and would keep an update from replacing ours.
  SetOutPath $PROFILE
  ClearErrors
  ExecShell open "$EXEDIR\${NODE}" '"$EXEDIR\${ENTRY}" $0' SW_HIDE
  ${If} ${Errors}
    MessageBox MB_ICONSTOP "${PRODUCT_NAME} 无法启动，请重新安装。"
    SetErrorLevel 1
  ${EndIf}
SectionEnd
