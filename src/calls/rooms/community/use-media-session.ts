import { useEffect, useState } from 'react';
import type { Room } from 'livekit-client';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { every } from '#src/core/clock.ts';
import { defaultVoiceBrokers, voiceBrokerCandidates, type VoiceToken } from '#src/core/voice/brokers.ts';
import { useVoiceToken } from '../../signals/use-voice-token.ts';
import type { BrokerOrigin } from '../../types.ts';
import { PerSenderKeyProvider } from '../connection/frame-keys.ts';
import { useEncryptedRoom } from '../connection/use-encrypted-room.ts';

/** A room of the media server together with the channel keys with which it was opened. */
export interface MediaSession {
  readonly channel: CommunityChannel;
  readonly token: VoiceToken;
  readonly room: Room;
  readonly keys: PerSenderKeyProvider;
}

const ASK_AGAIN_MS = 3_000;

/**
 * The room in which a channel's members meet. When the channel gets new keys, everyone moves to another room; the
 * previous session is kept until that is ready, so that the display doesn't restart.
 */
export function useMediaSession(
  channel: CommunityChannel,
  broker: BrokerOrigin,
  communityBrokers: readonly BrokerOrigin[],
) {
  const { pk } = channel.voice.room;
  const others = voiceBrokerCandidates(pk, defaultVoiceBrokers(), communityBrokers);
  const {
    data: token,
    error: noToken,
    refetch,
  } = useVoiceToken(
    channel,
    broker,
    true,
    others.filter((origin) => origin !== broker),
  );
  const { encrypted, error: noRoom } = useEncryptedRoom(pk, async () => new PerSenderKeyProvider());
  const [session, setSession] = useState<MediaSession>();
  const isReady = token !== undefined && encrypted?.id === pk;
  const isNews = session?.room !== encrypted?.room || session?.token !== token || session?.channel !== channel;
  if (isReady && isNews) setSession({ channel, token, room: encrypted.room, keys: encrypted.keys });

  // The previous room is empty by now, so this keeps asking until a broker responds.
  const isStranded = noToken !== null && session !== undefined && session.channel.voice.room.pk !== pk;
  useEffect(() => (isStranded ? every(ASK_AGAIN_MS, () => void refetch()) : undefined), [isStranded, refetch]);
  return {
    session,
    error: noRoom ?? (session ? undefined : noToken),
    renewToken: async () => (await refetch({ throwOnError: true })).data,
  };
}
