// Determines who can be seen and heard in a channel's call: connections that members claim. All others get a random key
// that decrypts nothing.
import { RoomEvent } from 'livekit-client';
import { useEffect } from 'react';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveVoiceSenderKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { VoiceRoster } from '../../signals/presence.ts';
import type { MediaIdentity } from '../../types.ts';
import type { PerSenderKeyProvider } from '../connection/frame-keys.ts';
import { onRoomEvents } from '../room-events.ts';
import type { MediaSession } from './use-media-session.ts';

type FrameAccess = 'open' | 'blocked';

/**
 * `own` are this device's connections. Doesn't include claims of connections outside of the room, since any number of
 * those can be invented.
 */
export function planFrameAccess(
  own: readonly MediaIdentity[],
  others: Iterable<MediaIdentity>,
  roster: VoiceRoster,
): ReadonlyMap<MediaIdentity, FrameAccess> {
  const accessOf = (identity: MediaIdentity): FrameAccess =>
    own.includes(identity) || roster.claims.has(identity) ? 'open' : 'blocked';
  return new Map([...own, ...others].map((identity) => [identity, accessOf(identity)]));
}

/** The keys that have already been set, by room. */
const installed = new WeakMap<PerSenderKeyProvider, Map<MediaIdentity, FrameAccess>>();

/** Keeps the keys of all connections in line with the roster. */
export function useFrameAccess(
  session: MediaSession | undefined,
  extraIdentities: readonly MediaIdentity[],
  roster: VoiceRoster,
): void {
  useEffect(() => {
    if (!session) return undefined;
    const { channel, keys, room, token } = session;
    const install = () => {
      const plan = planFrameAccess([token.identity, ...extraIdentities], room.remoteParticipants.keys(), roster);
      for (const [identity, access] of plan) installKey(keys, channel.voice.mediaKey, identity, access);
    };
    install();
    return onRoomEvents(room, [RoomEvent.Connected, RoomEvent.ParticipantConnected], install);
  }, [session, extraIdentities, roster]);
}

function installKey(
  keys: PerSenderKeyProvider,
  mediaKey: Uint8Array,
  identity: MediaIdentity,
  access: FrameAccess,
): void {
  const known = installed.get(keys) ?? new Map<MediaIdentity, FrameAccess>();
  installed.set(keys, known);
  if (known.get(identity) === access) return;
  known.set(identity, access);
  const key = access === 'open' ? deriveVoiceSenderKey(mediaKey, identity) : randomKey32();
  keys.setSenderMaterial(key, identity).catch((error: unknown) => {
    known.delete(identity);
    console.error('voice: failed to install a frame key', error);
  });
}
