import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { dmReadKey } from '#src/core/names/room-keys.ts';
import type { NotifyCandidate } from '#src/core/wire/notify-candidates.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';

/** The message isn't decrypted yet, so the notification only names its author. */
export function legacyCandidate(
  { created_at, id, kind, pubkey, tags }: NostrEvent,
  self: Pubkey,
): NotifyCandidate | undefined {
  const isIncoming = pubkey !== self && tags.some(([name, value]) => name === 'p' && value === self);
  if (!isIncoming) return undefined;
  return {
    plane: 'dm',
    author: pubkey,
    createdAt: created_at,
    mention: true,
    kind,
    eventId: id,
    roomKey: dmReadKey(pubkey),
    readKey: dmReadKey(pubkey),
    path: buildRoutePath({ kind: 'dm', peer: pubkey, messageId: id }),
    peer: pubkey,
  };
}
