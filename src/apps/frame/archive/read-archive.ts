import { unzipSync } from 'fflate';
import type { AppFiles } from './unpack-archive.ts';

const MAX_ENTRIES = 20_000;
/** Of all files together, once they are unpacked. */
const MAX_BYTES = 192 * 2 ** 20;

/** Throws when the archive is damaged, or made to fill the memory. */
export function readArchive(archive: Uint8Array): AppFiles {
  const names: string[] = [];
  let bytes = 0;
  const entries = unzipSync(archive, {
    // What is packed never gets longer than declared, and what is not packed is as long as it is, whatever it declares.
    filter: ({ compression, name, originalSize, size }) => {
      names.push(name);
      bytes += compression === 0 ? Math.max(size, originalSize) : originalSize;
      if (names.length > MAX_ENTRIES || bytes > MAX_BYTES) throw new Error('xdc archive expands too far');
      return true;
    },
  });
  // In the order of the archive: of two files with one name the later one counts.
  return new Map(
    names
      .filter((name) => !name.endsWith('/'))
      .map((name) => [name.replaceAll('\\', '/').replace(/^\/+/, ''), entries[name]!]),
  );
}
