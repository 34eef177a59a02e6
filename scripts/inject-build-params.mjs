// Brands this source tree for one build, with the environment variables that README.md lists. It rewrites files that
// belong to the repository: run it in a copy.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { convertIcon, downloadFile, validatePng } from './brand/icon.mjs';
import { readParameters } from './brand/parameters.mjs';
import { INDENT, ymlEscape, ymlReplace } from './brand/yml.mjs';
import { jsonText, Refusal, readJson, writeFile } from './common.mjs';
import { installPackages, root } from './setup.mjs';

/** Product name, host of the update address and application id of the unbranded build */
const STOCK_VALUES = ['Trellisk', '127.0.0.1', 'com.trellisk.app'];

const MANIFEST = join(root, 'package.json');
const INSTALLER = join(root, 'installer.yml');

const log = (line) => console.log(`[inject] ${line}`);

function printParameters(brand) {
  const lines = {
    build_id: brand.buildId,
    app_name: brand.appName,
    exec_name: brand.executableName,
    app_id: brand.appId,
    build_mode: brand.buildMode,
    update_url: brand.updateUrl,
    app_version: brand.appVersion,
    project_key: brand.oemProjectKey,
    platform: brand.platform,
    dry_run: String(brand.isDryRun),
  };
  // Parameters without a value are left out. That is why dry_run is turned into a string: "false"
  // is printed, where a bare false would be dropped.
  for (const [name, value] of Object.entries(lines)) if (value) log(`${name.padEnd(12)} = ${value}`);
}

/**
 * A local path wins over an address. What is read here is unchecked until validatePng sees it.
 */
async function obtainIcon({ iconPath, iconUrl }) {
  if (iconPath) {
    const png = readFileSync(iconPath);
    log(`icon loaded from local: ${iconPath} (${png.length} bytes)`);
    return png;
  }
  log('downloading icon ...');
  const png = await downloadFile(iconUrl);
  log(`icon downloaded: ${png.length} bytes`);
  return png;
}

function write(path, content, remark = '') {
  writeFile(path, content);
  log(`wrote ${path}${remark}`);
}

function writeJson({ isDryRun }, path, value) {
  if (isDryRun) log(`[dry] write ${path}`);
  else write(path, jsonText(value));
}

async function writeIcons({ platform, isDryRun }, png) {
  const path = join(root, 'build/icon.png');
  // Returns before the conversion, so a dry run does not tell whether the image can be turned into
  // an ICO.
  if (isDryRun) {
    log(`[dry] write ${path} (${png.length} bytes)`);
    if (platform === 'win') log('[dry] skip ICO generation');
    return;
  }
  if (platform !== 'win') return write(path, png);
  installPackages();
  const ico = await convertIcon(png, 'ico'); // first: a damaged icon must change nothing
  write(path, png);
  write(join(root, 'build/icon.ico'), ico, ` (${ico.length} bytes)`);
}

/** Answers the version that the build has. */
function writeManifest(brand) {
  // The spread keeps the other fields and their order. npm wants package names in lower case, so
  // "MyApp" becomes the name "myapp".
  const manifest = { ...readJson(MANIFEST), name: brand.executableName.toLowerCase(), productName: brand.appName };
  // Without a version among the parameters the manifest's own stays, and is the one answered.
  if (brand.appVersion) manifest.version = brand.appVersion;
  writeJson(brand, MANIFEST, manifest);
  return manifest.version;
}

function writeInstallerSettings({ appId, appName, executableName, updateUrl, isDryRun }) {
  // Key, text as it goes into the file, and indent. ymlReplace matches the indent from the start
  // of the line, so a nested key is not taken for a top-level one. ymlEscape quotes what is not a
  // plain word: MyApp stays bare, My App becomes 'My App'. appId and updateUrl go in unquoted and
  // have to be valid yml as they are.
  const values = [
    ['appId', appId, ''],
    ['productName', ymlEscape(appName), ''],
    ['executableName', ymlEscape(executableName), INDENT],
    ['shortcutName', ymlEscape(appName), INDENT],
    ['uninstallDisplayName', ymlEscape(appName), INDENT],
    ['url', updateUrl, INDENT],
  ];
  let text = readFileSync(INSTALLER, 'utf8');
  for (const [key, value, indent] of values) {
    // Each round works on the text of the one before. A missing key throws while installer.yml is
    // still untouched, but the icons and package.json have been written by then. A key that stands
    // with the same indent below two headings is rewritten in both, and logged as (2x).
    const replaced = ymlReplace(text, key, value, indent);
    log(`yml ${indent}${key} -> ${value} (${replaced.count}x)`);
    text = replaced.text;
  }
  // The replacements above have been made in memory even in a dry run, so it also finds missing
  // keys.
  if (isDryRun) log(`[dry] preview of ${INSTALLER}:\n${text}`);
  else write(INSTALLER, text);
}

/**
 * Takes the version from writeManifest, since brand.appVersion may be empty.
 */
function writeRuntimeConfig(brand, appVersion) {
  const { buildId, appName, appId, apiDomain, domain, updateUrl, buildMode, oemProjectKey, services } = brand;
  const config = { buildId, appName, appId, appVersion, apiDomain, domain, updateUrl, buildMode, oemProjectKey };
  // `services` is spread last, so an entry of its own named like one before it would win.
  writeJson(brand, join(root, 'resources/config.json'), { ...config, builtAt: new Date().toISOString(), ...services });
}

function warnOfStockValues() {
  const warnings = [MANIFEST, INSTALLER].flatMap((path) => {
    const text = readFileSync(path, 'utf8');
    // Plain, case-sensitive search for a part of the text. A hit is logged and leaves the exit
    // code as it is.
    return STOCK_VALUES.filter((value) => text.includes(value)).map((value) => `WARN: residual "${value}" in ${path}`);
  });
  for (const warning of warnings) log(warning);
  log(`regression check: ${warnings.length ? `${warnings.length} warnings (review before publishing)` : 'clean'}`);
}

try {
  const brand = readParameters(process.env);
  printParameters(brand);
  const png = await obtainIcon(brand);
  // Stands before the first write: if it throws, the tree is as it was.
  const { width, height } = validatePng(png);
  log(`icon valid: ${width}x${height}`);
  await writeIcons(brand, png);
  const version = writeManifest(brand);
  writeInstallerSettings(brand);
  writeRuntimeConfig(brand, version);
  // Reads the files back from disk. After a dry run they would still hold the old values, and the
  // warnings would mean nothing.
  if (!brand.isDryRun) warnOfStockValues();
  log('done.');
} catch (error) {
  const reason = error instanceof Refusal ? `ERROR: ${error.message}` : `FATAL: ${error.stack || error.message}`;
  console.error(`[inject] ${reason}`);
  // Sets the code instead of calling process.exit, so that pending output is still written.
  process.exitCode = 1;
}
