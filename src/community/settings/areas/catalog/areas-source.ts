// A community's areas are stored in an encrypted file on media servers, whose key is in the community's metadata.
import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import { isRecord } from '#src/core/shapes.ts';
import { openEncryptedImage, type OpenImageOptions } from '#src/media/encrypted/encrypted-image.ts';
import { isEncryptedImageRef } from '#src/community/protocol/editions/community-metadata.ts';
import type { CommunityMetadata } from '#src/community/protocol/types.ts';
import { EMPTY_AREAS_CATALOG, parseAreasCatalog } from './parse-catalog.ts';
import type { AreasCatalog } from './types.ts';

export const AREAS_METADATA_KEY = 'app.ostrel.areas.v1';

export type AreasSource =
  | { readonly kind: 'none' }
  | { readonly kind: 'file'; readonly file: EncryptedImageRef }
  /** An empty catalog needs no file. */
  | { readonly kind: 'inline'; readonly catalog: AreasCatalog };

export function readAreasSource(metadata: CommunityMetadata | undefined): AreasSource {
  const custom = metadata?.['custom'];
  const stored = isRecord(custom) ? custom[AREAS_METADATA_KEY] : undefined;
  if (!isRecord(stored) || stored['v'] !== 1) return { kind: 'none' };
  const { blob } = stored;
  if (isEncryptedImageRef(blob)) {
    const { hash, key, nonce, url } = blob;
    return { kind: 'file', file: { url, key, nonce, hash } };
  }
  const catalog = parseAreasCatalog(stored);
  return catalog ? { kind: 'inline', catalog } : { kind: 'none' };
}

/** Rejects if no media server has the file, or if its content is wrong. */
export async function loadAreasCatalog(source: AreasSource, options?: OpenImageOptions): Promise<AreasCatalog> {
  if (source.kind !== 'file') return source.kind === 'inline' ? source.catalog : EMPTY_AREAS_CATALOG;
  const { bytes } = await openEncryptedImage(source.file, options);
  const catalog = parseAreasCatalog(JSON.parse(new TextDecoder().decode(bytes)));
  if (!catalog) throw new Error('Invalid areas catalog');
  return catalog;
}
