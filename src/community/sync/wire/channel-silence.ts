import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { NotifyCandidate } from '#src/core/wire/notify-candidates.ts';
import { REACTION_KIND } from '#src/core/nostr/kinds.ts';
import type { ChannelSilence, WireChannelInput } from './types.ts';

/** Whether a message must not trigger a notification, because its author isn't allowed to write it at present. */
export function isSilencedInChannel(
  { postAuthors, sendDenied, timeouts = [], writerAuthors }: ChannelSilence,
  author: Pubkey,
  kind: number,
  messageMs: number,
  nowMs: number,
  atWriter: boolean,
): boolean {
  if (sendDenied?.has(author)) return true;
  // Separate lists, because only members with the writer key can write to a writer address.
  const allowed = atWriter && writerAuthors ? writerAuthors : postAuthors;
  if (allowed && kind !== REACTION_KIND && !allowed.has(author)) return true;
  return timeouts.some(
    ({ pk, fromSecs, until }) =>
      pk === author && until * 1000 > nowMs && messageMs >= fromSecs * 1000 && messageMs < until * 1000,
  );
}

/** Whether a message that arrived earlier may still trigger a notification. */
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
