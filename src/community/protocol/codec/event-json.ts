// Anyone who has a stream's key can put arbitrary data into a wrap. These functions either return a well-formed event
// or throw.
import type { Rumor } from '#src/core/contracts/events.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';

const MAX_KIND = 65_535;

/** Parses an event whose signature is missing or unchecked. Drops properties that aren't part of an event. */
export const parseEventJson = (text: string): Rumor & { readonly sig?: string } => readEvent(JSON.parse(text));

export function readEvent(value: unknown): Rumor & { readonly sig?: string } {
  if (typeof value !== 'object' || value === null) throw new Error('no event');

  const { kind, content, tags, created_at, pubkey, id, sig } = value as Record<string, unknown>;
  if (!isCount(kind, MAX_KIND) || !isCount(created_at, Number.MAX_SAFE_INTEGER))
    throw new Error('an event with a bad number');
  if (typeof content !== 'string' || !isTagList(tags)) throw new Error('an event with bad content or tags');
  if (!isHex64(pubkey) || !isHex64(id)) throw new Error('an event with a bad id');
  const event = { kind, content, tags, created_at, pubkey, id };
  return typeof sig === 'string' ? { ...event, sig } : event;
}

const isCount = (value: unknown, max: number): value is number =>
  Number.isInteger(value) && (value as number) >= 0 && (value as number) <= max;

const isTagList = (value: unknown): value is string[][] =>
  Array.isArray(value) &&
  value.every((tag: unknown) => Array.isArray(tag) && tag.every((part: unknown) => typeof part === 'string'));
