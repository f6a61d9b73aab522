import { unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { zipFiles } from './zip-files.ts';

test('zipFiles creates an archive that another library can read', async () => {
  const files = { 'Café/Ana 😀.flac': new Uint8Array([1, 2, 3]), 'empty.flac': new Uint8Array() };
  const entries = Object.entries(files).map(([path, bytes]) => ({ path, content: new Blob([bytes]) }));
  const archive = await zipFiles(entries, new Date(2026, 0, 31));
  expect(unzipSync(new Uint8Array(await archive.arrayBuffer()))).toEqual(files);
});
