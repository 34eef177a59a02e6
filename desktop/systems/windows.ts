import { handOver, runProgram } from './programs';
import type { DialogRequest, System } from './system';

// Texts reach the scripts as data in this variable and are never part of them.
const DATA = 'TRELLISK_DATA';
const PREPARE = `
$ErrorActionPreference = 'Stop'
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

const callOf = (script: string, data: object): [string, string[], { env: Record<string, string> }] => [
  'powershell.exe',
  ['-NoProfile', '-NonInteractive', '-STA', '-EncodedCommand', Buffer.from(script, 'utf16le').toString('base64')],
  { env: { [DATA]: JSON.stringify(data) } },
];

async function choosePaths({ filters, ...request }: DialogRequest): Promise<string[]> {
  const filter = filters.flatMap(({ name, extensions }) => {
    const patterns = extensions.map((each) => `*.${each}`).join(';');
    return [`${name.replaceAll('|', '/')} (${patterns})`, patterns];
  });
  const { code, stdout, stderr } = await runProgram(...callOf(CHOOSE_PATHS, { ...request, filter: filter.join('|') }));
  if (code !== 0) throw new Error(`无法显示文件对话框：${stderr.trim()}`);
  return JSON.parse(stdout) as string[];
}

export const windows: System = {
  choosePaths,
  async showError(title, text) {
    await handOver(...callOf(SHOW_ERROR, { title, text }));
  },
  async open(target) {
    const { code, stderr } = await runProgram(...callOf(OPEN, { target }));
    return code === 0 ? '' : stderr.trim() || '打开失败';
  },
  async reveal(path) {
    // This program reads its command line in its own way, and ends with 1 even when all went well.
    await runProgram('explorer.exe', [`/select,"${path}"`], { windowsVerbatimArguments: true, windowsHide: false });
  },
};
