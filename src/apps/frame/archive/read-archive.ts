import { unzipSync } from 'fflate';
import type { AppFiles } from './unpack-archive.ts';

const MAX_ENTRIES = 20_000;
/** The total size of all unpacked files. */
const MAX_BYTES = 192 * 2 ** 20;

/** Throws when the archive is damaged or would fill the memory. */
export function readArchive(archive: Uint8Array): AppFiles {
  const names: string[] = [];
  let bytes = 0;
  const entries = unzipSync(archive, {
    // Compressed entries never unpack to more than their declared size. Uncompressed ones have their actual size,
    // whatever they declare.
    filter: ({ compression, name, originalSize, size }) => {
      names.push(name);
      bytes += compression === 0 ? Math.max(size, originalSize) : originalSize;
      if (names.length > MAX_ENTRIES || bytes > MAX_BYTES) throw new Error('xdc archive expands too far');
      return true;
    },
  });
  // In the order of the archive: of several files with the same name, the last one wins.
  return new Map(
    names
      .filter((name) => !name.endsWith('/'))
      .map((name) => [name.replaceAll('\\', '/').replace(/^\/+/, ''), entries[name]!]),
  );
}
