import type { AttachmentEncryption } from '#src/core/contracts/media.ts';
import { openAttachment } from '#src/core/media/attachment-crypto.ts';
import { fetchAttachment, type AttachmentFetchOptions } from '#src/core/media/attachment-download.ts';
import { sha256Hex } from '#src/core/media/media-hash.ts';
import { promisedHash } from '#src/core/media/media-urls.ts';

export interface StoredFile {
  /** Everywhere it may lie, in this order. */
  readonly sources: readonly string[];
  readonly encryption: AttachmentEncryption | undefined;
  /** The media servers, which promise the hash that stands in their addresses. */
  readonly servers: readonly string[];
}

/** The bytes of a file as its sender had it. Servers that send another one are passed over. */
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
