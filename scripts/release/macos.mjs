// The application bundles for macOS, one for each processor, and their disk images where they can be made.
import { rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { convertIcon } from '../brand/icon.mjs';
import { writeFile } from '../common.mjs';
import { writeFeed } from './feed.mjs';
import { isInstalled, run } from './programs.mjs';
import { assemble } from './runtime.mjs';

/** By Node.js's name, the system's */
const PROCESSORS = { x64: 'x86_64', arm64: 'arm64' };

/**
 * Becomes the bundle's executable, in Contents/MacOS; from there ../Resources/app is the folder
 * that assemble() fills, with Node.js in runtime/. The shell variables stand without braces,
 * because "${" would start a substitution in this JavaScript template.
 */
const PROGRAM = `#!/bin/bash
# Ends at once: while a bundle's program runs, another click starts nothing, and so would open no window.
application="$(cd "$(dirname "$0")/../Resources/app" && pwd)"
set -m # a process group of its own, since the system ends what is left of this one
nohup "$application/runtime/node" "$application/build/main/start.js" "$@" </dev/null >/dev/null 2>&1 &
`;

/**
 * Knows true, lists and strings. Another type, such as a number or false, has no replaceAll and
 * would throw.
 */
function plistValue(value) {
  if (value === true) return '<true/>';
  if (Array.isArray(value)) return `<array>${value.map(plistValue).join('')}</array>`;
  return `<string>${value.replaceAll('&', '&amp;')}</string>`;
}

function propertyList({ appId, productName, executableName, version }, cpu) {
  // Cuts off what follows the first "-" or "+": "1.4.0-beta.2" gives "1.4.0" for CFBundleVersion,
  // while the short version string keeps the whole.
  const [numbers] = version.split(/[-+]/);
  const properties = {
    CFBundlePackageType: 'APPL',
    CFBundleIdentifier: appId,
    CFBundleName: productName,
    CFBundleDisplayName: productName,
    CFBundleExecutable: executableName,
    CFBundleIconFile: 'icon.icns',
    CFBundleShortVersionString: version,
    CFBundleVersion: numbers,
    LSMinimumSystemVersion: '11.0',
    LSArchitecturePriority: [PROCESSORS[cpu]], // a script does not say it, and would be taken for an Intel program
    LSUIElement: true, // the window is the browser's; ours would only flash in the dock
  };
  const lines = Object.entries(properties).map(([key, value]) => `  <key>${key}</key>${plistValue(value)}\n`);
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>
${lines.join('')}</dict></plist>
`;
}

/** Answers the name of the image, which shows the bundle beside the folder that it is dragged to. */
function makeDiskImage({ productName, executableName, version }, cpu, release) {
  const name = `${executableName}-${version}-${cpu}.dmg`;
  const folder = join(release, `mac-${cpu}`);
  const link = join(folder, 'Applications');
  // hdiutil takes the whole folder as the image's content, so the link has to lie in it while the
  // image is made.
  symlinkSync('/Applications', link);
  try {
    const format = ['-fs', 'HFS+', '-format', 'UDZO'];
    // -ov overwrites an image of the same name from an earlier run.
    run('hdiutil', ['create', '-ov', ...format, '-volname', productName, '-srcfolder', folder, join(release, name)]);
  } finally {
    // Also after a failure, so that the folder keeps just the bundle. This removes the link, not
    // the folder that it points to.
    rmSync(link);
  }
  return name;
}

export async function releaseForMacos(settings, folders) {
  const { release } = folders;
  // Converted once for both bundles, and before anything is deleted: an icon that fails leaves the
  // earlier release in place.
  const icon = await convertIcon(settings.icon, 'icns');
  const processors = Object.keys(PROCESSORS);
  const bundles = processors.map((cpu) => {
    // Copying adds to what is there. Without this, old files would stay in the bundle, and a
    // bundle with a former product name would get into the disk image.
    rmSync(join(release, `mac-${cpu}`), { recursive: true, force: true });
    // Relative to the release folder, since the caller puts "release" before each name that it
    // prints.
    const bundle = join(`mac-${cpu}`, `${settings.productName}.app`);
    const contents = join(release, bundle, 'Contents');
    assemble(join(contents, 'Resources/app'), { os: 'darwin', cpu }, folders);
    writeFile(join(contents, 'Resources/icon.icns'), icon);
    // The name has to equal CFBundleExecutable in Info.plist, and without the executable bits
    // macOS could not start it.
    writeFile(join(contents, 'MacOS', settings.executableName), PROGRAM, { mode: 0o755 });
    writeFile(join(contents, 'Info.plist'), propertyList(settings, cpu));
    return bundle;
  });
  if (!isInstalled('hdiutil', 'help')) {
    console.log('No disk images and no latest-mac.yml: they need hdiutil, which only macOS has.');
    return bundles;
  }
  // The images must be finished before writeFeed, which reads them for their size and hash. The
  // feed lists the images, not the bundles.
  const files = processors.map((cpu) => makeDiskImage(settings, cpu, release));
  return [...bundles, ...writeFeed(release, { description: 'latest-mac.yml', version: settings.version, files })];
}
