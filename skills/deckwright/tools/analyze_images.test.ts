/*
 * Runs the built image analysis tool as a separate process on generated pictures and checks its
 * table, its CSV file, its warnings and its exit status. Each test writes below a subfolder of its
 * own in the shared work folder and passes the path relative to it, so pictures of one test do not
 * show up in another. Expected rows stand in code unit order of the file names, because the tool
 * numbers them in that order. File sizes depend on the encoders, so they are matched by a pattern.
 */
import { existsSync, readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { useSkill } from '../testing';

const { run, workFolder, writeFiles } = useSkill();

const blank = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: '#0076a8' } });

/** A 24-bit BMP whose rows go from top to bottom. */
function bmp(width: number, height: number): Buffer {
  const bytes = Buffer.alloc(54 + width * height * 3);
  bytes.write('BM');
  // These offsets are fixed by the BMP format: the file size at 2, the start of the pixels at 10,
  // the header size at 14, then width, height, planes and bits per pixel.
  bytes.writeUInt32LE(bytes.length, 2);
  bytes.writeUInt32LE(54, 10);
  bytes.writeUInt32LE(40, 14);
  bytes.writeInt32LE(width, 18);
  // A negative height marks rows that run downwards, so a reader has to drop the sign: 5 by 7 is
  // stored as 5 and -7.
  bytes.writeInt32LE(-height, 22);
  bytes.writeUInt16LE(1, 26);
  bytes.writeUInt16LE(24, 28);
  return bytes;
}

test('measures pictures by their content and reports them with layout proposals', async () => {
  // The long Exif text pushes the part of the JPEG that holds its size about 3000 bytes away from
  // the start.
  const camera = blank(300, 200).withExif({ IFD0: { Copyright: 'a'.repeat(3000) } });
  // Orientation 6 means a quarter turn, so 400x300 stored pixels must be reported as 300x400.
  const upright = await blank(400, 300).withMetadata({ orientation: 6 }).jpeg().toBuffer();
  const broken = Buffer.from(upright);
  // "Exif" with its two zero bytes and the first four bytes of the TIFF header take ten bytes; the
  // next four are the offset of the first tag directory. With it unusable, the stored 400x300 is
  // expected.
  broken.fill(0xff, upright.indexOf('Exif') + 10, upright.indexOf('Exif') + 14); // its tags would lie beyond the file
  // The names carry cases too: a comma and quotes for the CSV, an extension in capitals, a PNG
  // named as a JPEG, a folder named like a picture, and ".png", which has no extension for
  // `extname`.
  writeFiles({
    'deck/images/phone.jpg': upright,
    'deck/images/phone_broken.jpg': broken,
    'deck/images/a, "b".png': await blank(1125, 1000).png().toBuffer(),
    'deck/images/baseline.JPG': await camera.jpeg().toBuffer(),
    'deck/images/progressive.jfif': await blank(100, 300).jpeg({ progressive: true }).toBuffer(),
    'deck/images/really-a-png.jpg': await blank(640, 480).png().toBuffer(),
    'deck/images/g.gif': await blank(31, 17).gif().toBuffer(),
    'deck/images/lossy.webp': await blank(1920, 1080).webp().toBuffer(),
    'deck/images/lossless.webp': await blank(4000, 1500).webp({ lossless: true }).toBuffer(),
    'deck/images/top-down.bmp': bmp(5, 7),
    'deck/images/scan.tif': await blank(9, 9).tiff().toBuffer(),
    'deck/images/cut.png': Buffer.from('\x89PNG', 'latin1'),
    'deck/images/clear.webp': await blank(1500, 1000).ensureAlpha(0.5).webp().toBuffer(),
    'deck/images/folder.png/notes.txt': '',
    'deck/images/.png': '',
  });
  // Following either link fails, and both must be passed over without a warning.
  symlinkSync('nowhere', join(workFolder, 'deck/images/lost.png'));
  symlinkSync('circle.png', join(workFolder, 'deck/images/circle.png'));
  const { status, stdout, stderr } = await run('analyze_images', ['deck/images']);
  expect({ status, stderr }).toEqual({ status: 0, stderr: '' });
  expect(stdout.match(/^\[WARN\].*$/gm)).toEqual(['cut.png', 'scan.tif'].map((name) => `[WARN] Cannot read ${name}`));
  expect(stdout).toContain('Canvas: PPT 16:9 (1280x720)\n');
  expect(stdout).toContain(
    'No. Width  Height Ratio  Size      Category            Transparent  Img (SxS)     Filename\n',
  );
  // The layout comes from the unrounded ratio: 812 / (1920 / 1080) is 456.75, hence 457.
  expect(stdout).toMatch(/^6 {3}1920 {3}1080 {3}1\.78 {3}\d+\.\dKB +Wide landscape {6}no {11}812x457 {7}lossy\.webp$/m);

  const path = join(workFolder, 'deck/image_analysis.csv');
  expect(stdout.endsWith(`Total: 11 images\n\n\nCSV saved to: ${path}\n`)).toBe(true);
  // Replaces the size alone: it has one decimal and stands before a capital letter, while the
  // aspect ratio has two decimals.
  const rows = readFileSync(path, 'utf8').replace(/,\d+\.\d,(?=[A-Z])/g, ',KB,');
  // In each row the widths of image and text add up to 1140, as in 675 + 465. The first ratio is
  // exactly 1.125, a tie that `toFixed` rounds up to 1.13.
  expect(rows).toBe(`No,Filename,Width,Height,AspectRatio,SizeKB,Category,ImageArea_SxS,TextArea_SxS
1,"a, ""b"".png",1125,1000,1.13,KB,Near square,675x600,465x600
2,baseline.JPG,300,200,1.50,KB,Standard landscape,812x541,328x600
3,clear.webp,1500,1000,1.50,KB,Standard landscape,812x541,328x600
4,g.gif,31,17,1.82,KB,Wide landscape,812x445,328x600
5,lossless.webp,4000,1500,2.67,KB,Ultra-wide,812x305,328x600
6,lossy.webp,1920,1080,1.78,KB,Wide landscape,812x457,328x600
7,phone.jpg,300,400,0.75,KB,Portrait,450x600,690x600
8,phone_broken.jpg,400,300,1.33,KB,Standard landscape,800x600,340x600
9,progressive.jfif,100,300,0.33,KB,Portrait,200x600,940x600
10,really-a-png.jpg,640,480,1.33,KB,Standard landscape,800x600,340x600
11,top-down.bmp,5,7,0.71,KB,Portrait,429x600,711x600
`);
});

test('says of each picture whether the page shows through it', async () => {
  const hole = await blank(9, 9)
    .ensureAlpha()
    .composite([{ input: Buffer.from([0, 0, 0, 0]), raw: { width: 1, height: 1, channels: 4 }, blend: 'dest-in' }])
    .png()
    .toBuffer();
  // An alpha channel with full opacity must still give "no", so its mere presence is not enough.
  const opaque = blank(9, 9).ensureAlpha();
  writeFiles({
    'clear/images/hole.png': hole,
    'clear/images/hole_palette.png': await sharp(hole).png({ palette: true }).toBuffer(),
    'clear/images/hole.gif': await sharp(hole).gif().toBuffer(),
    'clear/images/hole.webp': await sharp(hole).webp({ lossless: true }).toBuffer(),
    'clear/images/lossy.webp': await sharp(hole).webp().toBuffer(),
    'clear/images/metadata.webp': await blank(9, 9)
      .withExif({ IFD0: { Copyright: 'a' } })
      .webp()
      .toBuffer(),
    'clear/images/opaque.png': await opaque.png().toBuffer(),
    'clear/images/opaque.gif': await opaque.gif().toBuffer(),
    'clear/images/opaque.webp': await opaque.webp({ lossless: true }).toBuffer(),
    'clear/images/photo.jpg': await blank(9, 9).jpeg().toBuffer(),
    'clear/images/torn.png': hole.subarray(0, -30),
  });
  const { stdout } = await run('analyze_images', ['clear/images', '--canvas', 'a4']);
  // The pattern allows nothing but blanks between answer and name, so it relies on "a4" having no
  // image area column.
  const found = [...stdout.matchAll(/ (yes|no|\?) +(\S+)$/gm)].map(([, answer, name]) => `${name}: ${answer}`);
  expect(found).toEqual([
    'hole.gif: yes',
    'hole.png: yes',
    'hole.webp: yes',
    'hole_palette.png: yes',
    'lossy.webp: yes',
    'metadata.webp: no',
    'opaque.gif: no',
    'opaque.png: no',
    'opaque.webp: no',
    'photo.jpg: no',
    'torn.png: ?',
  ]);
});

test('leaves the layout out for canvases that are no slides', async () => {
  writeFiles({ 'post/images/a.png': await blank(90, 90).png().toBuffer() });
  // The option stands before the folder here, so its value must not be taken for the folder.
  const { stdout } = await run('analyze_images', ['--canvas', 'wechat', 'post/images']);
  expect(stdout).toContain('Canvas: WeChat (900x383)\n');
  const csv = readFileSync(join(workFolder, 'post/image_analysis.csv'), 'utf8');
  expect(csv).toMatch(
    /^No,Filename,Width,Height,AspectRatio,SizeKB,Category\n1,a\.png,90,90,1\.00,0\.\d,Near square\n$/,
  );
});

test.each([
  { args: [], line: 'Usage: node analyze_images.cjs <images_dir> [--canvas ppt169]', status: 1 },
  { args: ['--canvas'], line: `Error: Not a directory: ${join(workFolder, '--canvas')}`, status: 1 },
  { args: ['bare/images', '--canvas', 'xhs'], line: 'Error: Unknown canvas: xhs', status: 1 },
  { args: ['bare/images'], line: 'No image files found.', status: 0 },
])('without pictures to read: $args', async ({ args, line, status }) => {
  // Makes the folder exist without a picture, so that the last two cases get past the check for a
  // directory.
  writeFiles({ 'bare/images/notes.txt': '' });
  const outcome = await run('analyze_images', args);
  expect(outcome).toMatchObject({ status, stderr: '' });
  // Only the last line counts, because "Analyzing" and "Canvas" are printed before it when the
  // arguments are valid.
  expect(outcome.stdout.trimEnd().split('\n').pop()).toBe(line);
  expect(existsSync(join(workFolder, 'bare/image_analysis.csv'))).toBe(false);
});
