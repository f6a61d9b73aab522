import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { NotifyCandidate } from '#src/core/wire/notify-candidates.ts';
import { REACTION_KIND } from '#src/core/nostr/kinds.ts';
import type { ChannelSilence, WireChannelInput } from './types.ts';

/** Whether a message must not notify: its author has no right to write it, or not for now. */
export function isSilencedInChannel(
  { postAuthors, sendDenied, timeouts = [], writerAuthors }: ChannelSilence,
  author: Pubkey,
  kind: number,
  messageMs: number,
  nowMs: number,
  atWriter: boolean,
): boolean {
  if (sendDenied?.has(author)) return true;
  // Two lists, since a message at an address of writers comes from somebody who has been given its key.
  const allowed = atWriter && writerAuthors ? writerAuthors : postAuthors;
  if (allowed && kind !== REACTION_KIND && !allowed.has(author)) return true;
  return timeouts.some(
    ({ pk, fromSecs, until }) =>
      pk === author && until * 1000 > nowMs && messageMs >= fromSecs * 1000 && messageMs < until * 1000,
  );
}

/** Whether a message of a community may still notify, some time after it came. */
export function wireNotifyGate(
  input: WireChannelInput | undefined,
  candidate: NotifyCandidate,
  nowMs: number,
): boolean {
  if (candidate.plane !== 't2' || !input) return true;
  const { atWriter = false, createdAt, kind, ms = createdAt * 1000 } = candidate;
  const author = candidate.author as Pubkey;
  return !input.banned.has(author) && !isSilencedInChannel(input, author, kind, ms, nowMs, atWriter);
}
