; What the start program and the setup program share. windows.mjs writes values.nsh and icon.ico.
Target amd64-unicode
!include values.nsh

!define NODE "runtime\node.exe"
!define ENTRY "build\main\start.js"

RequestExecutionLevel user
ManifestDPIAware true
LoadLanguageFile "${NSISDIR}\Contrib\Language files\SimpChinese.nlf"
Name "${PRODUCT_NAME}"
Icon icon.ico

VIProductVersion "${VERSION_NUMBERS}"
VIAddVersionKey /LANG=${LANG_SIMPCHINESE} ProductName "${PRODUCT_NAME}"
VIAddVersionKey /LANG=${LANG_SIMPCHINESE} FileDescription "${PRODUCT_NAME}"
VIAddVersionKey /LANG=${LANG_SIMPCHINESE} FileVersion "${VERSION}"
VIAddVersionKey /LANG=${LANG_SIMPCHINESE} LegalCopyright "${PRODUCT_NAME}"
