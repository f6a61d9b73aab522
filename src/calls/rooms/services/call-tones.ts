import { ConnectionState, type Participant, type Room, RoomEvent } from 'livekit-client';
import { useEffect, useEffectEvent } from 'react';
import { steadyMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { playJoinTone, playLeaveTone } from '../../audio/tones.ts';
import { useCallIdentityResolver } from '../../context.ts';
import { callPersonKey } from '../../stage/people.ts';
import { useMediaRoom } from '../room-state.ts';

/** By then it is known whose connection it is, and whether that person has another one. */
const SETTLE_MS = 750;

export function CallTones(): null {
  const room = useMediaRoom();
  const resolve = useCallIdentityResolver();
  /** Whether the person has no other connection in the call. */
  const isLastOfPerson = useEffectEvent((participant: Participant) => {
    if (resolve(participant.identity).role === 'screen-share') return false;
    const person = callPersonKey(participant.identity, resolve);
    const others = [room.localParticipant, ...room.remoteParticipants.values()].filter((each) => each !== participant);
    return !others.some(({ identity }) => callPersonKey(identity, resolve) === person);
  });
  useEffect(() => playTones(room, (participant) => isLastOfPerson(participant)), [room]);
  return null;
}

/** After a reconnect, all participants arrive at once, and playing a tone for each would be loud. */
const TOGETHER_MS = 100;

function atMostOne(tone: () => void): () => void {
  let playedAtMs = -Infinity;
  return () => {
    if (steadyMs() - playedAtMs < TOGETHER_MS) return;
    playedAtMs = steadyMs();
    tone();
  };
}

function playTones(room: Room, isLastOfPerson: (participant: Participant) => boolean): Release {
  const waiting = new Set<ReturnType<typeof setTimeout>>();
  const [playJoin, playLeave] = [atMostOne(playJoinTone), atMostOne(playLeaveTone)];
  const soon = (action: () => void) => {
    const timer = setTimeout(() => {
      waiting.delete(timer);
      action();
    }, SETTLE_MS);
    waiting.add(timer);
  };
  const onJoin = (participant: Participant) =>
    soon(() => {
      const isHere = room.remoteParticipants.get(participant.identity) === participant;
      if (isHere && isLastOfPerson(participant)) playJoin();
    });
  const onLeave = (participant: Participant) =>
    soon(() => {
      if (room.state === ConnectionState.Connected && isLastOfPerson(participant)) playLeave();
    });
  if (room.state === ConnectionState.Connected) playJoinTone();
  room
    .on(RoomEvent.Connected, playJoinTone)
    .on(RoomEvent.ParticipantConnected, onJoin)
    .on(RoomEvent.ParticipantDisconnected, onLeave);
  return () => {
    for (const timer of waiting) clearTimeout(timer);
    room
      .off(RoomEvent.Connected, playJoinTone)
      .off(RoomEvent.ParticipantConnected, onJoin)
      .off(RoomEvent.ParticipantDisconnected, onLeave);
  };
}
