import type { AttachmentEncryption } from '#src/core/contracts/media.ts';
import { openAttachment } from '#src/core/media/attachment-crypto.ts';
import { fetchAttachment, type AttachmentFetchOptions } from '#src/core/media/attachment-download.ts';
import { sha256Hex } from '#src/core/media/media-hash.ts';
import { promisedHash } from '#src/core/media/media-urls.ts';

export interface StoredFile {
  /** All URLs where it may be, in the order in which they are tried. */
  readonly sources: readonly string[];
  readonly encryption: AttachmentEncryption | undefined;
  /** Media servers, whose URLs contain the hash of the file. */
  readonly servers: readonly string[];
}

/** The original bytes of a file. Servers that return a different file are skipped. */
export const fetchFile = (
  { sources, encryption, servers }: StoredFile,
  options?: AttachmentFetchOptions,
): Promise<Uint8Array<ArrayBuffer>> =>
  fetchAttachment(
    sources,
    async (bytes, url) => {
      if (encryption?.algorithm) return openAttachment(bytes, encryption);
      const hash = promisedHash(url, servers);
      if (hash && (await sha256Hex(bytes)) !== hash) throw new Error('The media server has sent another file');
      return bytes;
    },
    options,
  );
