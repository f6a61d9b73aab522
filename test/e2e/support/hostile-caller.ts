// A member with a client of their own, who sends anything into a call that the channel's key allows.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { VOICE_PRESENCE_KIND } from '#src/calls/signals/presence.ts';
import { seededCommunity } from '../../network/seed-community.ts';
import type { TestRelay } from '../../network/relay.ts';
import { Attacker, channelHexOf, type Name, nameOf } from '../../storm/locked-out/attacker.ts';

/** How often each signal is sent. */
const PER_SECOND = 50;
const STEP_MS = 100;
/** The oldest date that counts, so that invented people seem to have come first. */
const BACK_MS = 290_000;

type Signal = readonly [by: Name, tags: string[][], ms?: number];

/** Sends all kinds of signals into the call until the returned function is called. */
export function spoilCall(
  relays: readonly Pick<TestRelay, 'add' | 'events' | 'url'>[],
  channel: string,
  identities: () => Promise<readonly string[]>,
): () => Promise<void> {
  const self = nameOf();
  const attacker = new Attacker(seededCommunity(relays.map(({ url }) => url)), self, [], relays[0]!.events);
  const binding = channelBindingTags(channelHexOf(channel), attacker.community.rootEpoch);
  const stream = attacker.stream(channel);
  const longAgo = () => Date.now() - BACK_MS;
  const connection = () => ['identity', crypto.randomUUID()];
  const reaction = () => ['react', '💩', crypto.randomUUID()];
  let taken: readonly string[] = [];
  const signals: readonly ((turn: number) => Signal)[] = [
    () => [nameOf(), [connection(), ['recording', '1'], ['hand', '1']], longAgo()],
    () => [nameOf(), [connection(), ['broker', 'https://elsewhere.example']], longAgo()],
    () => [nameOf(), [['transport', 'other']], longAgo()],
    () => [nameOf(), [connection(), reaction()]],
    (turn) => [self, [['identity', 'own'], reaction(), ...(turn % 2 ? [['muted']] : [])]],
    (turn) => [nameOf(), [['identity', taken[turn % taken.length] ?? 'none']], longAgo()],
  ];
  const wrap = ([by, tags, ms = Date.now()]: Signal): Promise<NostrEvent> => {
    const rumor = { kind: VOICE_PRESENCE_KIND, content: 'joined', tags: [...binding, ...tags], pubkey: by.pubkey, ms };
    return attacker.wrap(buildStreamRumor(rumor), stream, by, { ephemeral: true });
  };
  let isOn = true;
  const send = async () => {
    for (let turn = 0; isOn;) {
      const startMs = Date.now();
      taken = await identities();
      for (let each = 0; each < (PER_SECOND * STEP_MS) / 1_000; each++, turn++) {
        const wraps = await Promise.all(signals.map((signal) => wrap(signal(turn))));
        for (const relay of relays) relay.add(...wraps);
      }
      await new Promise((resolve) => setTimeout(resolve, Math.max(1, startMs + STEP_MS - Date.now())));
    }
  };
  const sending = send();
  return async () => {
    isOn = false;
    await sending;
  };
}
