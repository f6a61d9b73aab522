import { expect, test, vi } from 'vitest';
import { installPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import { isUsableSignerRelay, meetingRelays, sessionRelaySet } from './signer-relays.ts';

const both = { read: true, write: true };
const relays = (count: number, name = 'given') =>
  Array.from({ length: count }, (_, at) => `wss://${name}${at}.example`);
const using = (urls: readonly string[]) => Object.fromEntries(urls.map((url) => [url, both]));

test.each([
  [
    'those it reads or writes, once each',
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
  ['up to eight', relays(7), using(relays(3, 'own')), [...relays(7), 'wss://own0.example']],
  ['one more than nine', relays(9), using(relays(3, 'own')), [...relays(9), 'wss://own0.example']],
])('a session keeps its relays and adds %s', async (_, given, reported, session) => {
  expect(await sessionRelaySet({ getRelays: async () => reported }, given)).toEqual(session);
});

test('a signer that does not tell its relays costs ten seconds at most', async () => {
  vi.useFakeTimers();
  const session = sessionRelaySet({ getRelays: () => new Promise(() => {}) }, relays(1));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await session).toEqual(relays(1));
  vi.useRealTimers();
});

test('phones open no unencrypted sockets; where every relay is on this machine they all do', () => {
  expect(isUsableSignerRelay('ws://relay.example')).toBe(true);
  const phone = installPhoneShell('ios', {});
  expect(isUsableSignerRelay('ws://relay.example')).toBe(false);
  phone.remove();
  expect(meetingRelays(['ws://localhost:1', 'wss://relay.example'])).toEqual(['wss://relay.example']);
  expect(meetingRelays(['ws://localhost:1', 'ws://[::1]:2'])).toHaveLength(2);
});
