import { runProgram } from './programs';
import type { DialogRequest, System } from './system';

// Texts reach the scripts as data in this variable and are never part of them.
const DATA = 'TRELLISK_DATA';
const PREPARE = `
$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
$data = $env:${DATA} | ConvertFrom-Json
`;

// A program that starts without a console keeps its first window hidden; this one may stay so.
const PREPARE_WINDOW = `${PREPARE}
Add-Type -AssemblyName System.Windows.Forms
[Windows.Forms.Application]::EnableVisualStyles()
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false; Opacity = 0 }
$owner.Show()
`;

const CHOOSE_PATHS = `${PREPARE_WINDOW}
if ($data.kind -eq 'folder') {
  $dialog = New-Object Windows.Forms.FolderBrowserDialog
  $dialog.Description = $data.title
  $dialog.SelectedPath = $data.folder
} else {
  if ($data.kind -eq 'save') { $dialog = New-Object Windows.Forms.SaveFileDialog }
  else { $dialog = New-Object Windows.Forms.OpenFileDialog -Property @{ Multiselect = $data.allowsSeveral } }
  $dialog.Title = $data.title
  $dialog.InitialDirectory = $data.folder
  $dialog.FileName = $data.name
  $dialog.Filter = $data.filter
}
$paths = @()
if ($dialog.ShowDialog($owner) -eq 'OK') {
  if ($data.kind -eq 'folder') { $paths = @($dialog.SelectedPath) } else { $paths = @($dialog.FileNames) }
}
ConvertTo-Json -Compress -InputObject $paths
`;

const SHOW_ERROR = `${PREPARE_WINDOW}
[void][Windows.Forms.MessageBox]::Show($owner, $data.text, $data.title, 'OK', 'Error')
`;

const OPEN = `${PREPARE}
[void][Diagnostics.Process]::Start((New-Object Diagnostics.ProcessStartInfo $data.target -Property @{ UseShellExecute = $true }))
`;

/** Answers what a script has printed: its result, or the text of its error, which PowerShell itself would write as XML. */
async function runScript(script: string, data: object): Promise<{ ok: boolean; printed: string }> {
  const guarded = `try {${script}} catch { [Console]::Out.Write($_.Exception.GetBaseException().Message); exit 1 }`;
  const { code, stdout } = await runProgram(
    'powershell.exe',
    ['-NoProfile', '-NonInteractive', '-STA', '-EncodedCommand', Buffer.from(guarded, 'utf16le').toString('base64')],
    { env: { [DATA]: JSON.stringify(data) } },
  );
  return { ok: code === 0, printed: stdout.trim() };
}

async function choosePaths({ filters, ...request }: DialogRequest): Promise<string[]> {
  const filter = filters.flatMap(({ name, extensions }) => {
    const patterns = extensions.map((each) => `*.${each}`).join(';');
    return [`${name.replaceAll('|', '/')} (${patterns})`, patterns];
  });
  const { ok, printed } = await runScript(CHOOSE_PATHS, { ...request, filter: filter.join('|') });
  if (!ok) throw new Error(`无法显示文件对话框：${printed}`);
  return JSON.parse(printed) as string[];
}

export const windows: System = {
  choosePaths,
  async showError(title, text) {
    await runScript(SHOW_ERROR, { title, text }); // a detached PowerShell would run nothing
  },
  async open(target) {
    const { ok, printed } = await runScript(OPEN, { target });
    return ok ? '' : printed || '打开失败';
  },
  async reveal(path) {
    // This program reads its command line in its own way, and ends with 1 even when all went well.
    await runProgram('explorer.exe', [`/select,"${path}"`], { windowsVerbatimArguments: true, windowsHide: false });
  },
};
