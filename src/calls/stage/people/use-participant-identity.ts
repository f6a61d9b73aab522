import { useState } from 'react';
import { nowMs } from '#src/core/clock.ts';
import { type Pubkey, parsePubkey } from '#src/core/contracts/ids.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { useWakeAt } from '#src/core/use-wake-at.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { useCallIdentityResolver } from '../../context.ts';
import { type RoomParticipant, useOwnParticipant } from '../../rooms/room-state.ts';

const MESSAGES = messageDescriptorMap({
  verifying: { id: 'callStage.verifying', defaultMessage: 'Verifying…' },
  unverified: { id: 'callStage.unverified', defaultMessage: 'Unverified' },
});

/** Everybody in the call announces their identity within this time of joining. */
const VERIFYING_MS = 15_000;

export interface ParticipantIdentity {
  /** `undefined` while nobody has claimed the connection. No profile is shown then. */
  readonly person: Pubkey | undefined;
  /** The person's public key, or the identity itself. The volume is stored under it. */
  readonly pubkey: string;
  readonly verified: boolean;
  readonly displayName: string;
}

export function useParticipantIdentity({ identity, joinedMs }: RoomParticipant): ParticipantIdentity {
  const { formatMessage } = useAppIntl();
  const { pubkey, verified } = useCallIdentityResolver()(identity);
  const person = verified ? parsePubkey(pubkey) : undefined;
  const { data } = useAuthor(person);
  const name = useDisplayName(person, data?.metadata);
  const ownJoinedMs = useOwnParticipant()?.joinedMs;
  const [seenMs] = useState(nowMs);
  const isLate = useHasPassed(Math.max(joinedMs ?? 0, ownJoinedMs ?? 0) || seenMs, VERIFYING_MS);
  const displayName = verified ? name : formatMessage(isLate ? MESSAGES.unverified : MESSAGES.verifying);
  return { person, pubkey, verified, displayName };
}

function useHasPassed(sinceMs: number, lengthMs: number): boolean {
  const endMs = sinceMs + lengthMs;
  const [reachedMs, setReached] = useState(nowMs);
  const hasPassed = reachedMs >= endMs;
  useWakeAt(hasPassed ? undefined : endMs, () => setReached(nowMs()));
  return hasPassed;
}
