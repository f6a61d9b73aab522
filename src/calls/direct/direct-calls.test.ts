import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { ActiveCall } from '../types.ts';
import type { DmCallOffer, DmCallSignal, DmCallWords } from './call-signals.ts';
import { DirectCalls, type DirectCallNotice, type DirectCallWorld } from './direct-calls.ts';

const BROKER = 'https://voice.example';
const [ANA, BO, CY, DEE] = ['a', 'b', 'c', 'd'].map((digit) => digit.repeat(64)) as [Pubkey, Pubkey, Pubkey, Pubkey];

/** How long signals take. They reach all devices that they are meant for. */
let delayMs: number;
let devices: Device[];

class Device {
  readonly self: Pubkey;
  readonly said: string[] = [];
  readonly notices: DirectCallNotice[] = [];
  readonly handled: string[] = [];
  readonly calls: DirectCalls;
  readonly world: DirectCallWorld;
  isOnline = true;
  active: ActiveCall | undefined;

  constructor(self: Pubkey, changes: Partial<DirectCallWorld> = {}) {
    this.self = self;
    const own = new Set<string>();
    this.world = {
      self,
      ownCalls: { has: (id) => own.has(id), add: (id) => void own.add(id) },
      isKnown: () => true,
      mayReplyQuietly: true,
      send: async (words, peer, reach) => this.send(words, peer, reach?.onlyOwnDevices ?? false),
      findBroker: async () => BROKER,
      join: (dm) => this.setActive({ relayUrl: dm.broker, groupId: dm.callId, dm, dmPeer: dm.peer }),
      leave: () => this.setActive(undefined),
      notify: (notice) => this.notices.push(notice),
      noteHandled: (callId) => this.handled.push(callId),
      ...changes,
    };
    this.calls = new DirectCalls(this.world);
    devices.push(this);
  }

  get incoming() {
    return this.calls.state().incoming?.author;
  }

  /** Asynchronous, like the page, which reports the change after rendering. */
  setActive(active: ActiveCall | undefined): void {
    this.active = active;
    setTimeout(() => void this.calls.callChanged(this.active));
  }

  send(words: DmCallWords, peer: Pubkey, onlyOwn: boolean): boolean {
    this.said.push(`${words.phase}${onlyOwn ? ' to own devices' : ''}`);
    if (!this.isOnline) return false;
    const isForOwn = words.phase !== 'ringing' && words.phase !== 'busy';
    const signal = { ...words, author: this.self, createdAtMs: nowMs() };
    setTimeout(() => {
      for (const { calls, isOnline, self } of devices.filter((each) => each.isOnline)) {
        if (isOnline && self === peer && !onlyOwn) calls.hear({ ...signal, peer: this.self } as DmCallSignal);
        if (self === this.self && isForOwn) calls.hear({ ...signal, peer } as DmCallSignal);
      }
    }, delayMs);
    return true;
  }
}

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const callIdOf = ({ active }: Device) => active?.dm?.callId;

beforeEach(() => {
  vi.useFakeTimers({ now: 1_800_000_000_000 });
  devices = [];
  delayMs = 50;
});
afterEach(() => {
  for (const { calls } of devices) calls.close();
  vi.useRealTimers();
});

test('a call rings on all devices of the callee, and stops on the others once one accepts', async () => {
  const ana = new Device(ANA);
  const [phone, laptop] = [new Device(BO), new Device(BO)];
  void ana.calls.startCall(BO);
  await pass(100);
  expect([phone.incoming, laptop.incoming]).toEqual([ANA, ANA]);
  expect(ana.calls.state()).toEqual({ outgoingPeer: BO, isAwaited: true });

  phone.calls.accept();
  await pass(100);
  expect(laptop.incoming).toBeUndefined();
  expect(laptop.active).toBeUndefined();
  expect(callIdOf(phone)).toBe(callIdOf(ana));
  expect(ana.calls.state().isAwaited).toBe(false);

  phone.setActive(undefined);
  await pass(100);
  expect(ana.active).toBeUndefined();
  expect(devices.flatMap(({ notices }) => notices)).toEqual([]);
});

test('a call declined on one device never rings on another, in whatever order the signals arrive', async () => {
  const ana = new Device(ANA);
  const [phone, laptop] = [new Device(BO), new Device(BO)];
  laptop.isOnline = false;
  void ana.calls.startCall(BO);
  await pass(100);
  const offer = phone.calls.state().incoming!;
  phone.calls.decline();
  await pass(100);
  expect(ana).toMatchObject({ active: undefined, notices: ['declined'] });

  laptop.calls.hear({ phase: 'decline', callId: offer.callId, author: BO, peer: ANA, createdAtMs: nowMs() });
  laptop.calls.hear(offer);
  expect(laptop.incoming).toBeUndefined();
});

test('a late decline on one device does not end the call accepted on another', async () => {
  const ana = new Device(ANA);
  const [phone, laptop] = [new Device(BO), new Device(BO)];
  void ana.calls.startCall(BO);
  await pass(100);
  phone.calls.accept();
  laptop.calls.decline();
  await pass(100);
  expect(callIdOf(ana)).toBe(callIdOf(phone));
  expect(ana.notices).toEqual([]);
});

test.each([
  ['at the same time', 0],
  ['while one is already in the room', 200],
])('two users who call each other join one call: %s', async (_, laterMs) => {
  delayMs = 300;
  const [ana, bo] = [new Device(ANA), new Device(BO)];
  void ana.calls.startCall(BO);
  await pass(laterMs);
  void bo.calls.startCall(ANA);
  await pass(2_000);
  expect(callIdOf(ana)).toBeDefined();
  expect(callIdOf(bo)).toBe(callIdOf(ana));
  expect(ana.calls.state()).toMatchObject({ outgoingPeer: BO, isAwaited: false });
  await pass(60_000);
  expect(callIdOf(bo)).toBe(callIdOf(ana));
  expect([...ana.notices, ...bo.notices]).toEqual([]);
});

test('of two users who call each other, one joins the other’s call if its own gets no response', async () => {
  const [ana, bo] = [new Device(ANA), new Device(BO)];
  void ana.calls.startCall(BO);
  // Bo's device misses this call.
  devices = devices.filter((each) => each !== bo);
  await pass(10);
  devices.push(bo);
  void bo.calls.startCall(ANA);
  bo.calls.hear = () => {};
  await pass(10_000);
  expect(callIdOf(ana)).not.toBe(callIdOf(bo));
  await pass(6_000);
  expect(callIdOf(ana)).toBe(callIdOf(bo));
});

const offerFrom = (author: Pubkey, changes: Partial<DmCallOffer> = {}): DmCallOffer => ({
  phase: 'offer',
  callId: author,
  secretHex: '0'.repeat(64),
  broker: BROKER,
  author,
  peer: author,
  createdAtMs: nowMs(),
  ...changes,
});

test.each<[string, () => Partial<DmCallOffer>, Partial<DirectCallWorld>, Pubkey | undefined]>([
  ['a new offer rings', () => ({}), {}, ANA],
  ['an offer from 45 s ago rings', () => ({ createdAtMs: nowMs() - 45_000 }), {}, ANA],
  ['an offer from 46 s ago does not ring', () => ({ createdAtMs: nowMs() - 46_000 }), {}, undefined],
  ['an offer dated a minute ahead rings', () => ({ createdAtMs: nowMs() + 60_000 }), {}, ANA],
  ['an offer dated more than a minute ahead does not ring', () => ({ createdAtMs: nowMs() + 61_000 }), {}, undefined],
  ['an offer from a stranger does not ring', () => ({}), { isKnown: () => false }, undefined],
])('incoming call: %s', (_, changes, world, caller) => {
  const bo = new Device(BO, world);
  bo.calls.hear(offerFrom(ANA, changes()));
  expect(bo.incoming).toBe(caller);
  expect(bo.said).toEqual(caller ? ['ringing'] : []);
  expect(bo.handled).toEqual(caller ? [ANA] : []);
});

test.each<[string, DirectCallWorld['isKnown']]>([
  ['the known users are still loading', undefined],
  ['the first message to the caller is still being sent', () => false],
])('a call received while %s rings a moment later', (_, isKnown) => {
  const bo = new Device(BO, { isKnown });
  bo.calls.hear(offerFrom(ANA));
  expect(bo.incoming).toBeUndefined();
  bo.calls.follow({ ...bo.world, isKnown: (caller) => caller === ANA });
  expect(bo.incoming).toBe(ANA);
});

test.each([
  [ANA, BO],
  [BO, ANA],
])('a user who calls a stranger whose call is already waiting joins the same call', async (first, second) => {
  const [caller, stranger] = [new Device(first), new Device(second, { isKnown: () => false })];
  void caller.calls.startCall(second);
  await pass(100);
  void stranger.calls.startCall(first);
  await pass(20_000);
  expect(callIdOf(stranger)).toBeDefined();
  expect(callIdOf(stranger)).toBe(callIdOf(caller));
});

test.each<[string, (bo: Device) => void, DirectCallNotice[], DirectCallNotice[]]>([
  ['is in another direct call', (bo) => void bo.calls.startCall(CY), ['busy'], ['missed in a direct call']],
  [
    'is in a voice channel',
    (bo) => bo.setActive({ relayUrl: BROKER, groupId: 'x' }),
    ['never rang'],
    ['missed in another call'],
  ],
  ['does not answer', () => {}, ['no answer'], ['missed']],
  ['is offline', (bo) => void (bo.isOnline = false), ['never rang'], []],
  [
    'uses an external signer',
    (bo) => bo.calls.follow({ ...bo.world, mayReplyQuietly: false }),
    ['never rang'],
    ['missed'],
  ],
])('the caller gets a notice if the callee %s', async (_, arrange, heard, seen) => {
  const [ana, bo] = [new Device(ANA), new Device(BO)];
  arrange(bo);
  await pass(100);
  void ana.calls.startCall(BO);
  await pass(46_000);
  expect(ana.notices).toEqual(heard);
  expect(ana.active).toBeUndefined();
  expect(bo.notices.slice(0, 1)).toEqual(seen);
  expect(bo.incoming).toBeUndefined();
});

test('a call that cannot start reports the reason, and leaves no outgoing call', async () => {
  const ana = new Device(ANA, { findBroker: async () => undefined });
  await ana.calls.startCall(BO);
  ana.calls.follow({ ...ana.world, findBroker: async () => BROKER });
  ana.isOnline = false;
  await ana.calls.startCall(BO);
  expect(ana.notices).toEqual(['no voice server', 'not delivered']);
  expect(ana.calls.state().outgoingPeer).toBeUndefined();
});

test('a second incoming call rings after the first was declined', async () => {
  const [ana, bo, cy] = [new Device(ANA), new Device(BO), new Device(CY)];
  void ana.calls.startCall(BO);
  await pass(100);
  void cy.calls.startCall(BO);
  await pass(100);
  expect(bo.incoming).toBe(ANA);
  bo.calls.decline();
  // A double-click on the button must not decline the second call, too.
  bo.calls.decline();
  await pass(2_000);
  expect(bo.incoming).toBe(CY);
  bo.calls.accept();
  await pass(100);
  expect(callIdOf(bo)).toBe(callIdOf(cy));
  expect([...bo.notices, ...cy.notices]).toEqual([]);
});

test.each<[string, (bo: Device, cy: Device) => void, DirectCallNotice[], DirectCallNotice[]]>([
  ['the first call is accepted', (bo) => bo.calls.accept(), ['busy'], ['missed in a direct call']],
  [
    'another call is accepted on the lock screen',
    (bo) => bo.calls.takeRing(offerFrom(DEE)),
    ['busy'],
    ['missed in a direct call', 'missed in a direct call'],
  ],
  ['its caller hangs up', (_, cy) => cy.setActive(undefined), [], ['missed', 'missed']],
  ['the first call rings until its time-out', () => {}, ['no answer'], ['missed', 'missed']],
])('a waiting call is reported as missed when %s', async (_, end, heard, seen) => {
  const [ana, bo, cy] = [new Device(ANA), new Device(BO), new Device(CY)];
  void ana.calls.startCall(BO);
  void cy.calls.startCall(BO);
  await pass(100);
  end(bo, cy);
  await pass(46_000);
  expect(cy.notices).toEqual(heard);
  expect(bo.notices).toEqual(seen);
});

test('two calls received while the known users are loading are both kept', () => {
  const bo = new Device(BO, { isKnown: undefined });
  for (const caller of [ANA, CY]) bo.calls.hear(offerFrom(caller));
  bo.calls.follow({ ...bo.world, isKnown: () => true });
  expect(bo.incoming).toBe(ANA);
  bo.calls.hear({ phase: 'end', callId: offerFrom(CY).callId, author: CY, peer: CY, createdAtMs: nowMs() });
  expect(bo.notices).toEqual(['missed']);
});

test('a call handed over by Android waits while another call rings', async () => {
  const bo = new Device(BO);
  bo.calls.hear(offerFrom(ANA));
  bo.calls.showRing(offerFrom(CY));
  expect(bo.incoming).toBe(ANA);
  bo.calls.decline();
  await pass(2_000);
  expect(bo.incoming).toBe(CY);
});

test('a call dated in the future rings no longer than others', async () => {
  const bo = new Device(BO);
  bo.calls.hear(offerFrom(ANA, { createdAtMs: nowMs() + 60_000 }));
  await pass(46_000);
  expect(bo.incoming).toBeUndefined();
});

describe('a user who calls repeatedly', () => {
  const callIdAt = (at: number) => `${at}`.padStart(64, '0');
  /** Calls once a second, and returns how many of the calls rang. */
  async function callOften(bo: Device, count: number, end: (call: DmCallOffer) => void): Promise<number> {
    let rang = 0;
    for (let at = 1; at <= count; at++) {
      const call = offerFrom(ANA, { callId: callIdAt(at) });
      bo.calls.hear(call);
      if (bo.calls.state().incoming?.callId === call.callId) rang++;
      end(call);
      await pass(1_000);
    }
    return rang;
  }
  const signal = (phase: 'end' | 'decline', { callId }: DmCallOffer, author: Pubkey): DmCallSignal => ({
    phase,
    callId,
    author,
    peer: ANA,
    createdAtMs: nowMs(),
  });

  test.each<[string, number, number, (bo: Device, call: DmCallOffer) => void]>([
    ['is declined', 3, 1, (bo) => bo.calls.decline()],
    ['is declined on another device', 3, 1, (bo, call) => bo.calls.hear(signal('decline', call, BO))],
    ['hangs up each time', 6, 7, (bo, call) => bo.calls.hear(signal('end', call, ANA))],
    ['replaces each call with the next one', 7, 1, () => {}],
  ])('%s: rings %i times, and then not for two minutes', async (_, times, notices, end) => {
    const bo = new Device(BO);
    expect(await callOften(bo, 40, (call) => end(bo, call))).toBe(times);
    expect(bo.notices).toHaveLength(notices);
    expect(bo.notices).toContain('missed');
    await pass(120_000);
    bo.calls.hear(offerFrom(ANA));
    expect(bo.incoming).toBe(ANA);
  });

  test('rings every time if the calls are accepted, because bad connections break', async () => {
    const bo = new Device(BO);
    expect(
      await callOften(bo, 10, () => {
        bo.calls.accept();
        bo.setActive(undefined);
      }),
    ).toBe(10);
  });

  test('causes only 7 notices while the callee is in another call', async () => {
    const bo = new Device(BO);
    bo.setActive({ relayUrl: BROKER, groupId: 'x' });
    await pass(100);
    await callOften(bo, 40, () => {});
    expect(bo.notices).toHaveLength(7);
  });
});
