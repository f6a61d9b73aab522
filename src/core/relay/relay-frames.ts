// Validates what relays send before any other code uses it. The result is built only from checked parts.
import type { NostrEvent } from '../contracts/events.ts';
import { isHex64 } from '../contracts/ids.ts';
import type { RelayMessage } from '../contracts/relay.ts';
import { isRecord, isTextList } from '../shapes.ts';

/** Every frame of NIP-01, NIP-42 and NIP-45. Readers of a request only get those in `RelayMessage`. */
export type RelayFrame =
  | RelayMessage
  | readonly ['OK', eventId: string, accepted: boolean, message: string]
  | readonly ['NOTICE', text: string]
  | readonly ['AUTH', challenge: string]
  | readonly ['COUNT', subscriptionId: string, result: { readonly count: number; readonly approximate?: boolean }];

type ParsedText =
  | { readonly success: true; readonly data: RelayFrame }
  | { readonly success: false; readonly error: unknown };

/** Stored and ephemeral community wraps. Their authors are only known from the inner layers. */
export const GIFT_WRAP_KINDS: ReadonlySet<number> = new Set([1_059, 21_059]);
/** Stored events that many relays only send to their authors and recipients: wraps and old-style direct messages. */
export const WRAP_KINDS: ReadonlySet<number> = new Set([4, 1_059]);
const MAX_KIND = 65_535;

export const relayMessageSchema = {
  safeParse(text: unknown): ParsedText {
    if (typeof text !== 'string') return { success: false, error: new Error('not a string') };
    try {
      const data = parseRelayMessage(JSON.parse(text));
      return data ? { success: true, data } : { success: false, error: new Error('not a relay message') };
    } catch (error) {
      return { success: false, error };
    }
  },
};

function parseRelayMessage(value: unknown): RelayFrame | undefined {
  const [type, first, second, third]: unknown[] = Array.isArray(value) ? value : [];
  if (!isText(type)) return undefined;
  switch (`${type} ${(value as unknown[]).length}`) {
    case 'EVENT 3': {
      const event = isText(first) ? parseRelayEvent(second) : undefined;
      return event && ['EVENT', first as string, event];
    }
    case 'OK 4':
      return isHex64(first) && typeof second === 'boolean' && isText(third) ? ['OK', first, second, third] : undefined;
    case 'EOSE 2':
      return isText(first) ? ['EOSE', first] : undefined;
    case 'NOTICE 2':
      return isText(first) ? ['NOTICE', first] : undefined;
    case 'AUTH 2':
      return isText(first) ? ['AUTH', first] : undefined;
    case 'CLOSED 3':
      return isText(first) && isText(second) ? ['CLOSED', first, second] : undefined;
    case 'COUNT 3': {
      if (!isText(first) || !isRecord(second)) return undefined;
      const { count, approximate } = second;
      if (!isCount(count)) return undefined;
      if (approximate === undefined) return ['COUNT', first, { count }];
      return typeof approximate === 'boolean' ? ['COUNT', first, { count, approximate }] : undefined;
    }
    default:
      return undefined;
  }
}

/** A new object with the seven fields of an event. Neither its id nor its signature has been verified. */
export function parseRelayEvent(value: unknown): NostrEvent | undefined {
  if (!isRecord(value)) return undefined;
  const { id, pubkey, created_at, kind, tags, content, sig } = value;
  if (!isHex64(id) || !isHex64(pubkey) || !isCount(created_at) || !isCount(kind) || kind > MAX_KIND) return undefined;
  if (!isTagList(tags) || !isText(content) || !isText(sig)) return undefined;
  return { id, pubkey, created_at, kind, tags, content, sig };
}

const isText = (value: unknown): value is string => typeof value === 'string';
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;
const isTagList = (value: unknown): value is string[][] => Array.isArray(value) && value.every(isTextList);
