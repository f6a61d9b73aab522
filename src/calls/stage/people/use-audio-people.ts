import { useState } from 'react';
import { steadyMs } from '#src/core/clock.ts';
import { useCall, useCallIdentityResolver, useVoiceActivity } from '../../context.ts';
import type { RoomParticipant } from '../../rooms/room-state.ts';
import type { MediaIdentity } from '../../types.ts';
import { type PersonActivity, pickVisiblePeople } from '../layout/pick-visible-people.ts';
import { listCallPeople } from '../people.ts';

const CAPACITY = { docked: 8, theater: 16 };

/** The people for whom there is room, with the user last. */
export function useAudioPeople(
  participants: readonly RoomParticipant[],
  speaking: readonly MediaIdentity[],
  variant: keyof typeof CAPACITY,
) {
  const resolve = useCallIdentityResolver();
  const peer = useCall().activeCall?.dm?.peer;
  const { raisedHands, streamingPubkeys } = useVoiceActivity();
  const { nowMs, spokeMs } = useSpeechTimes(speaking);

  const isMember = (people: ReadonlySet<string>, { identity }: RoomParticipant) => {
    const { verified, pubkey } = resolve(identity);
    return verified && people.has(pubkey);
  };
  const activityOf = (person: RoomParticipant): PersonActivity => ({
    streaming: isMember(streamingPubkeys, person),
    handRaised: isMember(raisedHands, person),
    lastSpokeAt: spokeMs.get(person.identity),
  });
  const everybody = listCallPeople(participants, resolve);
  const own = everybody.filter(({ isLocal }) => isLocal);
  const others = everybody.filter(({ isLocal }) => !isLocal);
  const pending = others.length === 0 ? peer : undefined;
  const shown = pickVisiblePeople(others, CAPACITY[variant] - own.length - (pending ? 1 : 0), activityOf, nowMs);
  return { people: [...shown, ...own], overflow: others.length - shown.length, pending, peer };
}

interface SpeechTimes {
  readonly speaking: readonly MediaIdentity[];
  readonly nowMs: number;
  readonly spokeMs: ReadonlyMap<MediaIdentity, number>;
}

/** When each person last spoke, updated whenever somebody starts or stops speaking. */
function useSpeechTimes(speaking: readonly MediaIdentity[]): SpeechTimes {
  const [times, setTimes] = useState<SpeechTimes>(() => noteSpeech(speaking));
  if (times.speaking === speaking) return times;
  const next = noteSpeech(speaking, times);
  setTimes(next);
  return next;
}

function noteSpeech(speaking: readonly MediaIdentity[], before?: SpeechTimes): SpeechTimes {
  const nowMs = steadyMs();
  const heard = [...(before?.speaking ?? []), ...speaking].map((identity) => [identity, nowMs] as const);
  return { speaking, nowMs, spokeMs: new Map([...(before?.spokeMs ?? []), ...heard]) };
}
