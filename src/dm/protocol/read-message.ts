// Validates wraps, seals and rumors. Anyone who knows an account's public key can send it any of them.
import { getEventHash } from 'nostr-tools/pure';
import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import { GIFT_WRAP_KIND, SEAL_KIND } from '#src/core/nostr/kinds.ts';
import { eventIdMatches } from '#src/core/relay/signature-engine.ts';
import { list, number, object, optional, parseJsonObject, text, valueOf, where } from '#src/core/shapes.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import type { Dm17RumorRow } from '../types.ts';
import { dm17RowOf, isFarAhead } from './rumor.ts';

export type Wrap = Pick<NostrEvent, 'id' | 'pubkey' | 'kind' | 'tags' | 'content'>;

/**
 * The result of decrypting a wrap.
 * - `refused`: it contains no message for this account.
 * - `early`: it is dated too far ahead, and valid once that time has come.
 * - `unavailable`: the signer didn't answer, so the result is unknown.
 */
export type OpenResult =
  | { readonly row: Dm17RumorRow }
  | { readonly refused: true }
  | { readonly early: true }
  | { readonly unavailable: unknown };

export const REFUSED = { refused: true } as const;

const tags = list(list(text));
const SEAL = object({
  kind: where(number, (kind) => kind === SEAL_KIND),
  pubkey: where(text, isHex64),
  content: text,
  tags,
});
const isCount = (value: number): boolean => Number.isSafeInteger(value) && value >= 0;
const RUMOR = object({
  kind: where(number, isCount),
  content: text,
  tags,
  created_at: where(number, isCount),
  pubkey: text,
  id: optional(text),
});

export interface Seal {
  readonly pubkey: string;
  readonly content: string;
  readonly tags: string[][];
}

/** Whether the wrap is worth decrypting. */
export const isOpenable = ({ kind, tags: wrapTags }: Wrap, nowSecs: number, wrapKind = GIFT_WRAP_KIND): boolean =>
  kind === wrapKind && !isExpired(wrapTags, nowSecs);

/**
 * The seal's signature isn't checked, because only its author and the reader have the key that its content is encrypted
 * with.
 */
export function readSeal(json: string, nowSecs: number): Seal | undefined {
  const seal = valueOf(SEAL, parseJsonObject(json));
  return seal && !isExpired(seal.tags, nowSecs) ? seal : undefined;
}

export function readRumor(json: string, seal: Seal, wrapId: string, self: Pubkey, nowSecs: number): OpenResult {
  const parsed = valueOf(RUMOR, parseJsonObject(json));
  // The rumor's author must be the one who sealed it.
  if (!parsed || parsed.pubkey !== seal.pubkey || isExpired(parsed.tags, nowSecs)) return REFUSED;
  const rumor: Rumor = { ...parsed, id: parsed.id ?? getEventHash(parsed) };
  if (parsed.id !== undefined && !eventIdMatches(rumor)) return REFUSED;
  const row = dm17RowOf(rumor, self);
  if (!row) return REFUSED;
  if (isFarAhead(rumor.created_at, nowSecs)) return { early: true };
  return { row: { ...row, wrapId: wrapId as NonNullable<Dm17RumorRow['wrapId']> } };
}
