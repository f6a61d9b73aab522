// The application form. It is signed with a key that all staff can derive, and applications are encrypted for that key,
// so members who join the staff later can read them too.
import { getPublicKey } from 'nostr-tools/pure';
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { finalizeWithPow } from '#src/accounts/signers/proof-of-work.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { parsePubkey, type Pubkey } from '#src/core/contracts/ids.ts';
import { safeNaddrEncode } from '#src/core/nostr/nip19.ts';
import { parseNostrId } from '#src/core/nostr/nostr-id.ts';
import { queryRelaySet, type ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { verifyEvent } from '#src/core/relay/verify-events.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { deriveScalar } from '#src/community/protocol/keys/key-info.ts';
import { NO_ANSWER } from '#src/community/sync/mail/read-mail.ts';
import { parseApplyForm } from './parse-apply-form.ts';
import type { ApplyForm, ApplyFormKey, PublishedApplyForm } from './types.ts';

export const APPLY_KIND = 30_078;
export const FORM_ID = 'app.ostrel.apply.v1';
const MAX_HINTS = 4;
/** How long relays may take when applications or forms are read. */
export const APPLY_TIMEOUT_MS = 8_000;

export interface ApplyFormAddress {
  readonly pubkey: Pubkey;
  readonly relays: readonly string[];
}

export function deriveApplyFormKey(controlRoot: Uint8Array): ApplyFormKey {
  const sk = deriveScalar(controlRoot, utf8ToBytes(FORM_ID));
  return { sk, pk: getPublicKey(sk) as Pubkey };
}

/**
 * `replaced` is the current form. The new one must be dated later: of two events with the same timestamp, relays may
 * keep either.
 */
export const buildApplyFormEvent = (
  form: ApplyForm,
  { sk }: ApplyFormKey,
  replaced?: Pick<PublishedApplyForm, 'createdAt'> | null,
  atSecs = nowSeconds(),
): Promise<NostrEvent> =>
  finalizeWithPow(
    {
      kind: APPLY_KIND,
      content: JSON.stringify(form),
      tags: [['d', FORM_ID]],
      created_at: Math.max(atSecs, (replaced?.createdAt ?? 0) + 1),
    },
    sk,
  );

export const applyFormNaddr = (pubkey: Pubkey, relays: readonly string[]): string =>
  safeNaddrEncode({ kind: APPLY_KIND, pubkey, identifier: FORM_ID, relays: relays.slice(0, MAX_HINTS) }) ?? '';

export function parseApplyFormAddress(text: string): ApplyFormAddress | undefined {
  const id = parseNostrId(text.trim().replace(/^nostr:/, ''));
  if (id?.kind !== 'addr' || id.addr.kind !== APPLY_KIND || id.addr.identifier !== FORM_ID) return undefined;
  const pubkey = parsePubkey(id.addr.pubkey);
  return pubkey && { pubkey, relays: id.relays.filter((url) => /^wss?:\/\//.test(url)) };
}

export function readApplyForm(event: NostrEvent, author: Pubkey): PublishedApplyForm | undefined {
  const isForm = event.kind === APPLY_KIND && event.tags.some(([name, value]) => name === 'd' && value === FORM_ID);
  if (!isForm || event.pubkey !== author || !verifyEvent(event)) return undefined;
  const descriptor = parseApplyForm(parseJsonObject(event.content));
  return descriptor && { descriptor, id: event.id, pubkey: author, createdAt: event.created_at };
}

/** The newest form on any of the relays; `null` if there is none. Rejects if no relay answered. */
export async function fetchApplyForm(
  pool: ReadingPool,
  author: Pubkey,
  relays: readonly string[],
  signal?: AbortSignal,
  timeoutMs?: number,
): Promise<PublishedApplyForm | null> {
  const [form] = await fetchApplyForms(pool, [author], relays, signal, timeoutMs);
  return form ?? null;
}

/** The newest form of each author, sorted newest first. Rejects if there is none and no relay answered. */
export async function fetchApplyForms(
  pool: ReadingPool,
  authors: readonly Pubkey[],
  relays: readonly string[],
  signal?: AbortSignal,
  timeoutMs = APPLY_TIMEOUT_MS,
): Promise<readonly PublishedApplyForm[]> {
  const filter = { kinds: [APPLY_KIND], authors, '#d': [FORM_ID], limit: 4 * authors.length };
  const { answered, events } = await queryRelaySet(pool, relays, [filter], signal, { timeoutMs });
  const forms = events
    .flatMap((event) => authors.flatMap((author) => readApplyForm(event, author) ?? []))
    .toSorted((a, b) => b.createdAt - a.createdAt);
  // A caller that took this for "none" would overwrite an existing form.
  if (forms.length === 0 && answered.length === 0) throw new Error(NO_ANSWER);
  return forms.filter((form) => form === forms.find(({ pubkey }) => pubkey === form.pubkey));
}
