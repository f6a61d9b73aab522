import { strToU8, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { findAppFile } from './find-app-file.ts';
import { readArchive } from './read-archive.ts';

const MEGABYTE = 2 ** 20;

/** Changes a field of every entry in the archive's central directory, such as its size or offset. */
function forge(archive: Uint8Array, field: number, valueOf: (old: number) => number): Uint8Array {
  const view = new DataView(archive.buffer, archive.byteOffset, archive.length);
  for (let at = 0; at < archive.length - 46; at++) {
    if (view.getUint32(at, true) === 0x02014b50) {
      view.setUint32(at + field, valueOf(view.getUint32(at + field, true)), true);
    }
  }
  return archive;
}
const UNPACKED_SIZE = 24;
const PLACE = 42;

test.each([
  ['declares too much', () => forge(zipSync({ a: [[1], { level: 0 }] } as never), UNPACKED_SIZE, () => 193 * MEGABYTE)],
  [
    'has too many files',
    () => zipSync(Object.fromEntries(Array.from({ length: 20_001 }, (_, at) => [`f${at}`, new Uint8Array()]))),
  ],
  [
    'has one file under many names, and says that it is empty',
    () => {
      const names = Array.from({ length: 200 }, (_, at) => [
        `f${at}`,
        [new Uint8Array(at ? 0 : MEGABYTE), { level: 0 }],
      ]);
      const archive = forge(zipSync(Object.fromEntries(names)), PLACE, () => 0);
      return forge(
        forge(archive, 20, () => MEGABYTE),
        UNPACKED_SIZE,
        () => 0,
      );
    },
  ],
])('an archive is refused that %s', (_, make) => expect(() => readArchive(make())).toThrow('expands too far'));

test('a file gets no longer than its archive declares', () => {
  const archive = forge(zipSync({ a: new Uint8Array(MEGABYTE) }), UNPACKED_SIZE, () => 10);
  expect(readArchive(archive).get('a')?.buffer.byteLength).toBe(10);
});

const files = readArchive(
  zipSync({
    'index.html': strToU8('\n <!doctype HTML ><html lang="en"><head><title>x</title>'),
    '/a/b c.HTM': strToU8('<p>'),
    'a\\__proto__': strToU8('x'),
    'folder/': new Uint8Array(),
  }),
);
const SCRIPT = '<script src="/webxdc.js"></script>';

test.each([
  ['/', 'text/html', `<!DOCTYPE html>\n${SCRIPT}<html lang="en"><head><title>x</title>`],
  ['/a/b%20c.HTM', 'text/html', `${SCRIPT}<p>`],
  ['/a/__proto__', 'application/octet-stream', 'x'],
  ['/webxdc.js', 'application/javascript', 'bridge'],
  ['/folder/', undefined, undefined],
  ['/toString', undefined, undefined],
])('an app finds at %s', (path, type, text) => {
  const file = findAppFile(path, files, 'bridge');
  expect([file?.contentType, file && new TextDecoder().decode(file.body)]).toEqual([type, text]);
});

test('before the archive is there its files are missing for now', () =>
  expect(findAppFile('/', undefined, '')?.status).toBe(503));
