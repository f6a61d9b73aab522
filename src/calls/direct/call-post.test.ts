import 'fake-indexeddb/auto';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import {
  registerDecryptConsentPrompt,
  resetDecryptConsent,
  setDecryptConsent,
} from '#src/accounts/login/decrypt-consent.ts';
import { nowSeconds, sleep } from '#src/core/clock.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { openGiftWrap } from '#src/dm/protocol/open-gift-wrap.ts';
import { closeConnections, Person } from '#src/dm/person.fixture.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { sendCallSignal, watchCallSignals } from './call-post.ts';
import type { Dm17Context } from '#src/dm/types.ts';
import type { DmCallSignal } from './call-signals.ts';
import { newDmCallSecret } from './dm-call-keys.ts';

let relay: TestRelay;
beforeAll(async () => {
  relay = await startTestRelay();
});
beforeEach(() => resetDecryptConsent());
afterEach(async () => {
  await runExitResets();
  await closeConnections();
});
afterAll(() => relay.close());

const [ana, bo] = [new Person(), new Person()];
const offer = { phase: 'offer', broker: 'https://voice.example', ...newDmCallSecret() } as const;

function ring(isStillTrue: () => boolean, changes?: Partial<Dm17Context>) {
  const account = ana.context([relay.url], changes);
  return sendCallSignal({ account, ownRelays: [], inboxOf: async () => [relay.url] }, offer, bo.pubkey, {
    isStillTrue,
  });
}

function listen(method: 'nsec' | 'extension') {
  const heard: DmCallSignal['phase'][] = [];
  watchCallSignals({ account: bo.context([relay.url], { method }), ownRelays: [relay.url] }, ({ phase }) =>
    heard.push(phase),
  );
  return heard;
}

test('a device that starts while a call rings receives the offer within seconds, and only once', async () => {
  let isRinging = true;
  await ring(() => isRinging);
  await new Promise((resolve) => setTimeout(resolve, 5_500)); // Waits until the repeated signals have been sent.
  const heard = listen('nsec');
  await vi.waitFor(() => expect(heard).toEqual(['offer']), 7_000);
  isRinging = false;
}, 20_000);

test.each([
  ['allowed', ['offer']],
  ['declined', []],
] as const)(
  'with an external signer, the first call signal asks once for decrypt consent: %s',
  async (answer, expected) => {
    const ask = vi.fn<() => void>();
    const release = registerDecryptConsentPrompt(ask);
    const requests = () => relay.received.filter(([type]) => type === 'REQ').length;
    const before = requests();
    const heard = listen('extension');
    await vi.waitFor(() => expect(requests()).toBeGreaterThan(before));
    await ring(() => false);
    await vi.waitFor(() => expect(ask).toHaveBeenCalledOnce());
    expect(heard).toEqual([]);
    setDecryptConsent(answer);
    await vi.waitFor(() => expect(heard).toEqual(expected));
    await ring(() => false);
    await new Promise((resolve) => setTimeout(resolve, 200));
    expect(ask).toHaveBeenCalledOnce();
    release();
  },
);

test.each([
  ['devices without an open page are woken', true],
  ['nobody is woken if the caller has hung up meanwhile', false],
])('a slow signer is asked only once per reader of a call, and %s', async (_, wakes) => {
  const earlier = new Set(relay.events);
  const signEvent = vi.fn<Signer['signEvent']>(async (event) => {
    await sleep(1_600);
    return ana.signer.signEvent(event);
  });
  const signer = { getPublicKey: async () => ana.pubkey, signEvent, nip44: ana.signer.nip44! };
  let isRinging = wakes;
  const calledAt = nowSeconds();
  await ring(() => isRinging, { method: 'extension', signer });
  isRinging = false;
  await sleep(300);
  const stored = relay.events.filter((event) => !earlier.has(event));
  expect(stored).toHaveLength(wakes ? 1 : 0);
  expect(signEvent).toHaveBeenCalledTimes(2); // For the other person and for the account's own devices.
  for (const wrap of stored) {
    const endsAt = Number(wrap.tags.at(-1)![1]);
    expect(Math.abs(endsAt - calledAt - 45)).toBeLessThanOrEqual(1);
    expect(wrap.tags).toEqual([
      ['p', bo.pubkey],
      ['k', '23314'],
      ['expiration', String(endsAt)],
    ]);
    expect(await openGiftWrap(wrap, bo.signer, bo.pubkey)).toMatchObject({
      row: { author: ana.pubkey, content: 'offer' },
    });
  }
});
