import { type Room, RoomEvent } from 'livekit-client';
import { useEffect, useRef, useState } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { claimedAuthor, type VoiceRoster } from '../../signals/presence.ts';
import type { MediaIdentity } from '../../types.ts';
import { onRoomEvents } from '../room-events.ts';

/**
 * Excludes members who may no longer join from what this device sends. Their app leaves the call by itself, unless it was
 * modified, and while an invite link keeps the community open, a ban doesn't change the keys. From then on, only
 * connections that somebody claims receive anything, so that the same person can't return unseen. Returns whether this
 * has begun.
 */
export function useBarredListeners(
  room: Room | undefined,
  roster: VoiceRoster,
  mayJoin: (member: Pubkey) => boolean,
): boolean {
  /** The roster no longer has members who may not join. */
  const owners = useRef(new Map<MediaIdentity, Pubkey>());
  const [isGuarded, setGuarded] = useState(false);
  useEffect(() => {
    if (!room) return undefined;
    const update = () => {
      const everybody = [...room.remoteParticipants.keys()];
      for (const identity of everybody) {
        const owner = claimedAuthor(roster, identity);
        if (owner) owners.current.set(identity, owner);
      }
      const isBarred = (identity: MediaIdentity) => {
        const owner = owners.current.get(identity);
        return owner !== undefined && !mayJoin(owner);
      };
      if (!isGuarded && !everybody.some(isBarred)) return;
      setGuarded(true);
      const admitted = everybody.filter((identity) => roster.claims.has(identity) && !isBarred(identity));
      const permissions = admitted.map((participantIdentity) => ({ participantIdentity, allowAll: true }));
      room.localParticipant.setTrackSubscriptionPermissions(false, permissions);
    };
    update();
    return onRoomEvents(room, [RoomEvent.Connected, RoomEvent.ParticipantConnected], update);
  }, [room, roster, mayJoin, isGuarded]);
  return isGuarded;
}
