import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import { isRecord, parseJsonObject } from '#src/core/shapes.ts';
import { isAtMostBytes } from '../roster/content-values.ts';
import type { CommunityMetadata } from '../types.ts';
import { firstDistinct } from './first-distinct.ts';

export type { EncryptedImageRef };

export const MAX_NAME_BYTES = 64;
export const MAX_DESCRIPTION_BYTES = 10_000;

export const isEncryptedImageRef = (value: unknown): value is EncryptedImageRef =>
  isRecord(value) && ['url', 'key', 'nonce', 'hash'].every((name) => typeof value[name] === 'string');

/** A community's name, description and images. Unknown fields are kept. */
export function parseCommunityMetadata(text: string): CommunityMetadata | undefined {
  const content = parseJsonObject(text);
  if (!content) return undefined;
  const { name, description, relays, icon, banner, ...rest } = content;
  if (typeof name !== 'string' || !isAtMostBytes(name, MAX_NAME_BYTES)) return undefined;
  if (description !== undefined) {
    if (typeof description !== 'string' || !isAtMostBytes(description, MAX_DESCRIPTION_BYTES)) return undefined;
  }
  return {
    ...rest,
    name,
    ...(description !== undefined && { description }),
    relays: firstDistinct(Array.isArray(relays) ? relays : []),
    ...(isEncryptedImageRef(icon) && { icon }),
    ...(isEncryptedImageRef(banner) && { banner }),
  };
}
