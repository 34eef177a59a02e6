// The update feed: a newer version than any, with a file that can really be downloaded.
import { createHash } from 'node:crypto';
import type { Call, Routes } from '../http/call';
import { FileReply, TextReply } from '../http/reply';

const FILE_BYTES = 2 * 1024 * 1024;

export function seedUpdate() {
  return { update: { version: '99.0.0', notes: '开发云端的演示版本\n- 用来检查更新的下载与安装\n- 不含任何真实程序' } };
}

/** The same bytes at every start, and none that compress away. */
function makeFile(): Buffer {
  const block = createHash('sha512').update('trellisk update').digest();
  const blocks = Array.from({ length: FILE_BYTES / block.length }, (_, index) => {
    block.writeUInt32LE(index);
    return Buffer.from(block);
  });
  return Buffer.concat(blocks);
}

function feed(call: Call, extension: string): TextReply {
  const { version, notes } = call.state.data.update;
  const file = makeFile();
  const yaml = `version: ${version}
releaseDate: '${new Date().toISOString()}'
releaseNotes: ${JSON.stringify(notes)}
files:
  - url: Trellisk-${version}.${extension}
    sha512: ${createHash('sha512').update(file).digest('base64')}
    size: ${file.length}
`;
  return new TextReply(yaml, 'text/yaml; charset=utf-8');
}

export const updateRoutes: Routes = {
  'GET /updates/latest.yml': (call) => feed(call, 'exe'),
  'GET /updates/latest-mac.yml': (call) => feed(call, 'dmg'),
  'GET /updates/{file}': () => new FileReply(makeFile(), 'application/octet-stream'),
};
