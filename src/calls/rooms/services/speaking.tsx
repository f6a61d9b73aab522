import { RoomEvent } from 'livekit-client';
import { useEffect, useState, type ReactNode } from 'react';
import { useSpeakingDetector } from '../../audio/speaking-detector.ts';
import { SpeakingContext } from '../../context.ts';
import type { MediaIdentity } from '../../types.ts';
import { onRoomEvents } from '../room-events.ts';
import { useMediaRoom } from '../room-state.ts';

/** Provides the current speakers: measured locally, or as reported by the media server if that isn't possible. */
export function SpeakingProvider({ children }: { readonly children: ReactNode }) {
  const measured = useSpeakingDetector();
  const reported = useActiveSpeakers();
  return <SpeakingContext value={measured ?? reported}>{children}</SpeakingContext>;
}

const NOBODY: readonly MediaIdentity[] = [];

function useActiveSpeakers(): readonly MediaIdentity[] {
  const room = useMediaRoom();
  const [speakers, setSpeakers] = useState(NOBODY);
  useEffect(() => {
    const update = () => setSpeakers(room.activeSpeakers.map(({ identity }) => identity));
    return onRoomEvents(room, [RoomEvent.ActiveSpeakersChanged, RoomEvent.Disconnected], update);
  }, [room]);
  return speakers;
}
