import { getEventHash } from 'nostr-tools/pure';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { isRecord } from '#src/core/shapes.ts';
import { compiledEngine } from '../compiled-engine.ts';

export type ClientFrame = readonly [type: string, ...rest: readonly unknown[]];

export function parseFrame(text: string): ClientFrame | undefined {
  try {
    const frame: unknown = JSON.parse(text);
    return Array.isArray(frame) && typeof frame[0] === 'string' ? (frame as unknown as ClientFrame) : undefined;
  } catch {
    return undefined;
  }
}

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;
const isListOf = (value: unknown, isItem: (item: unknown) => boolean): boolean =>
  Array.isArray(value) && value.every(isItem);
const isText = (value: unknown): value is string => typeof value === 'string';

export function isEvent(value: unknown): value is NostrEvent {
  return (
    isRecord(value) &&
    isHex64(value.id) &&
    isHex64(value.pubkey) &&
    isCount(value.created_at) &&
    isCount(value.kind) &&
    value.kind < 65_536 &&
    isListOf(value.tags, (tag) => isListOf(tag, isText)) &&
    isText(value.content) &&
    isText(value.sig) &&
    /^[0-9a-f]{128}$/.test(value.sig)
  );
}

const FILTER_FIELDS: Record<string, (value: unknown) => boolean> = {
  ids: (value) => isListOf(value, isHex64),
  authors: (value) => isListOf(value, isHex64),
  kinds: (value) => isListOf(value, isCount),
  since: isCount,
  until: isCount,
  limit: isCount,
  search: isText,
};

/** As strict as public relays, so that tests find malformed requests. */
export function isFilter(value: unknown): value is NostrFilter {
  return (
    isRecord(value) &&
    Object.entries(value).every(([key, field]) =>
      /^#[a-zA-Z]$/.test(key) ? isListOf(field, isText) : (FILTER_FIELDS[key]?.(field) ?? false),
    )
  );
}

export function hasValidSignature(event: NostrEvent): boolean {
  return getEventHash(event) === event.id && compiledEngine.verify(event);
}
