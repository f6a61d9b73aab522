import { parseJsonObject } from '#src/core/shapes.ts';
import { isAtMostBytes, isRecord } from '../roster/content-values.ts';
import type { CommunityMetadata } from '../types.ts';
import { firstDistinct } from './first-distinct.ts';

export const MAX_NAME_BYTES = 64;
export const MAX_DESCRIPTION_BYTES = 10_000;

/** A picture that media servers hold without being able to see it. */
export interface EncryptedImageRef {
  readonly url: string;
  /** Hex, like the nonce and the hash of the plain picture. */
  readonly key: string;
  readonly nonce: string;
  readonly hash: string;
}

export const isEncryptedImageRef = (value: unknown): value is EncryptedImageRef =>
  isRecord(value) && ['url', 'key', 'nonce', 'hash'].every((name) => typeof value[name] === 'string');

/** A community's name and look. Members that this version doesn't know stay. */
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
