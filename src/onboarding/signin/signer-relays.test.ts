import { expect, test, vi } from 'vitest';
import { installPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import { isUsableSignerRelay, meetingRelays, sessionRelaySet } from './signer-relays.ts';

const both = { read: true, write: true };
const relays = (count: number, name = 'given') =>
  Array.from({ length: count }, (_, at) => `wss://${name}${at}.example`);
const using = (urls: readonly string[]) => Object.fromEntries(urls.map((url) => [url, both]));

test.each([
  [
    'relays that the signer reads or writes, without duplicates',
    ['wss://a.example/', 'wss://b.example'],
    {
      'wss://c.example': { read: true, write: false },
      'wss://d.example': { read: false, write: true },
      'wss://e.example': { read: false, write: false },
      'wss://a.example': both,
      'ws://localhost:7000': both,
      'not a relay': both,
    },
    ['wss://a.example/', 'wss://b.example', 'wss://c.example', 'wss://d.example'],
  ],
  ['more relays up to a total of eight', relays(7), using(relays(3, 'own')), [...relays(7), 'wss://own0.example']],
  ['one more relay to nine given ones', relays(9), using(relays(3, 'own')), [...relays(9), 'wss://own0.example']],
])('sessionRelaySet keeps the given relays and adds %s', async (_, given, reported, session) => {
  expect(await sessionRelaySet({ getRelays: async () => reported }, given)).toEqual(session);
});

test('sessionRelaySet waits ten seconds at most for the signer’s relays', async () => {
  vi.useFakeTimers();
  const session = sessionRelaySet({ getRelays: () => new Promise(() => {}) }, relays(1));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await session).toEqual(relays(1));
  vi.useRealTimers();
});

test('phones use no unencrypted signer relays, and local relays are used only if there are no others', () => {
  expect(isUsableSignerRelay('ws://relay.example')).toBe(true);
  const phone = installPhoneShell('ios', {});
  expect(isUsableSignerRelay('ws://relay.example')).toBe(false);
  phone.remove();
  expect(meetingRelays(['ws://localhost:1', 'wss://relay.example'])).toEqual(['wss://relay.example']);
  expect(meetingRelays(['ws://localhost:1', 'ws://[::1]:2'])).toHaveLength(2);
});
