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
  [
    'declares too much unpacked data',
    () => forge(zipSync({ a: [[1], { level: 0 }] } as never), UNPACKED_SIZE, () => 193 * MEGABYTE),
  ],
  [
    'has too many files',
    () => zipSync(Object.fromEntries(Array.from({ length: 20_001 }, (_, at) => [`f${at}`, new Uint8Array()]))),
  ],
  [
    'repeats one file under many names and declares it empty',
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
])('readArchive rejects an archive that %s', (_, make) => expect(() => readArchive(make())).toThrow('expands too far'));

test('readArchive cuts a file to the size that the archive declares', () => {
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
])('findAppFile looks up %s', (path, type, text) => {
  const file = findAppFile(path, files, 'bridge');
  expect([file?.contentType, file && new TextDecoder().decode(file.body)]).toEqual([type, text]);
});

test('findAppFile returns status 503 while the archive is not loaded', () =>
  expect(findAppFile('/', undefined, '')?.status).toBe(503));
