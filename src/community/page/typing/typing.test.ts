import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { EventTemplate, NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayMessage, RelayPool } from '#src/core/contracts/relay.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import { EPHEMERAL_STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { ChannelFixture, type FixtureMember, newMember } from '#src/community/sync/channel.fixture.ts';
import { sendTypingSignal } from './send-typing-signal.ts';
import { watchChannelTypers } from './watch-channel-typers.ts';

/** Simulates relays that forward events and only keep those in `stored`. */
class Air {
  readonly stored: NostrEvent[] = [];
  readonly requests: { url: string; filter: NostrFilter; isOpen: boolean }[] = [];
  readonly sent: NostrEvent[] = [];
  readonly #listeners = new Set<(message: RelayMessage) => void>();

  readonly pool = { relay: (url: string) => this.#relay(url) } as unknown as RelayPool;

  deliver(wrap: NostrEvent): void {
    for (const listener of this.#listeners) listener(['EVENT', '1', wrap]);
  }

  #relay(url: string) {
    return {
      event: async (wrap: NostrEvent) => {
        this.sent.push(wrap);
        this.deliver(wrap);
      },
      req: ([filter]: NostrFilter[], { signal }: { signal: AbortSignal }) => this.#listen(url, filter!, signal),
    };
  }

  async *#listen(url: string, filter: NostrFilter, signal: AbortSignal): AsyncGenerator<RelayMessage> {
    const request = { url, filter, isOpen: true };
    this.requests.push(request);
    for (const wrap of this.stored) yield ['EVENT', '1', wrap];
    yield ['EOSE', '1'];
    while (!signal.aborted) {
      const message = await new Promise<RelayMessage | undefined>((resolve) => {
        this.#listeners.add(resolve);
        signal.addEventListener('abort', () => resolve(undefined));
      });
      if (message) yield message;
    }
    request.isOpen = false;
  }
}

const RELAY = 'wss://relay.example' as RelayUrl;
const fixture = new ChannelFixture();
const channel = { ...fixture.channel(), current: fixture.stream() } as unknown as CommunityChannel;
const community = { id: new Uint8Array(32), relays: [RELAY] } as unknown as Community;
const [ann, bob, self, stranger] = [newMember(), newMember(), newMember(), newMember()];
const view = { self: self.pubkey, isMember: (pubkey: Pubkey) => pubkey !== stranger.pubkey };

let air: Air;
let typing: readonly string[];
let release: () => void;

const type = ({ pubkey, sk }: FixtureMember) => {
  const signer = { signEvent: async (template: EventTemplate) => signWithSecretKey(template, sk, pubkey) };
  const user = { method: 'nsec', pubkey, signer } as unknown as Parameters<typeof sendTypingSignal>[1]['user'];
  return sendTypingSignal(air.pool, { channel, community, state: undefined, user }, undefined, Date.now());
};
const names = () => [ann, bob].flatMap(({ pubkey }, at) => (typing.includes(pubkey) ? ['ann', 'bob'][at] : []));

beforeEach(async () => {
  vi.useFakeTimers();
  air = new Air();
  typing = [];
  release = watchChannelTypers(air.pool, community, channel, view, (signals) => {
    typing = signals.map(({ pubkey }) => pubkey);
  });
  await vi.advanceTimersByTimeAsync(50);
});
afterEach(async () => {
  release();
  // Signals that arrive soon after others are opened together.
  await vi.advanceTimersByTimeAsync(1_000);
  vi.useRealTimers();
});

test('members who type are shown to other members for 30 seconds', async () => {
  await type(ann);
  await type(stranger);
  await type(self);
  await vi.advanceTimersByTimeAsync(20_000);
  await type(bob);
  await vi.advanceTimersByTimeAsync(0);
  expect(names()).toEqual(['ann', 'bob']);
  expect(typing).toHaveLength(2);
  await vi.advanceTimersByTimeAsync(10_002);
  expect(names()).toEqual(['bob']);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(names()).toEqual([]);
});

test('an old signal that arrives again is ignored', async () => {
  await type(ann);
  await vi.advanceTimersByTimeAsync(30_002);
  air.deliver(air.sent[0]!);
  await vi.advanceTimersByTimeAsync(0);
  expect(names()).toEqual([]);
});

test.each([
  ['ignores a message', 9, 0, []],
  ['ignores a signal from more than five minutes ago', 23311, -301, []],
  ['ignores a signal dated more than a minute ahead', 23311, 61, []],
  ['accepts a signal from a device whose clock is 200 seconds behind', 23311, -200, ['ann']],
])('watchChannelTypers %s', async (_, kind, seconds, seen) => {
  const at = Math.floor(Date.now() / 1000) + seconds;
  air.deliver(fixture.wrap(await fixture.seal('', { kind, from: ann, at }), { kind: EPHEMERAL_STREAM_WRAP_KIND }));
  await vi.advanceTimersByTimeAsync(0);
  expect(names()).toEqual(seen);
});

test('of the signals that a relay has stored, only recent ones are shown', async () => {
  await type(ann);
  await vi.advanceTimersByTimeAsync(60_000);
  await type(bob);
  await vi.advanceTimersByTimeAsync(5_000);
  release();
  air = Object.assign(new Air(), { stored: air.sent });
  typing = [];
  release = watchChannelTypers(air.pool, community, channel, view, (signals) => {
    typing = signals.map(({ pubkey }) => pubkey);
  });
  await vi.advanceTimersByTimeAsync(1_000);
  expect(names()).toEqual(['bob']);
});

test('watchers of several channels on one relay share a request', async () => {
  const releases: Release[] = [];
  for (const other of [new ChannelFixture(), new ChannelFixture(), new ChannelFixture()]) {
    const otherChannel = { ...other.channel(), current: other.stream() } as unknown as CommunityChannel;
    releases.push(watchChannelTypers(air.pool, community, otherChannel, view, () => {}));
    await vi.advanceTimersByTimeAsync(1_500);
  }
  await vi.advanceTimersByTimeAsync(500);
  const open = () => air.requests.filter(({ isOpen }) => isOpen).map(({ filter }) => filter.authors?.length);
  expect(open()).toEqual([4]);
  // A slow device watches them one after another, and many relays limit the number of requests.
  expect(air.requests.length).toBe(2);
  for (const stop of releases) stop();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(open()).toEqual([1]);
  release();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(open()).toEqual([]);
});
