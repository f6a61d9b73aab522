import { expect, test } from 'vitest';
import type { RelayUrl } from '../contracts/ids.ts';
import { decodeRelayFromRoute, encodeRelayForRoute, normalizeRelayList, normalizeRelayUrl } from './relay-url.ts';

test.each([
  ['relay.example', 'wss://relay.example'],
  ['  WSS://Relay.Example:443/  ', 'wss://relay.example'],
  ['ws://relay.example:80/path/', 'ws://relay.example/path'],
  ['relay.example:7777/a', 'wss://relay.example:7777/a'],
  ['localhost:5171', 'ws://localhost:5171'],
  ['LOCALHOST', 'wss://localhost'],
  ['192.168.1.2', 'ws://192.168.1.2'],
  ['172.31.0.1', 'ws://172.31.0.1'],
  ['172.32.0.1', 'wss://172.32.0.1'],
  ['wss://[2001:DB8::1]:7000', 'wss://[2001:db8::1]:7000'],
  ['', undefined],
  ['https://relay.example', undefined],
  ['javascript:alert(1)', undefined],
  ['wss://re lay.example', undefined],
  ['wss://a%25b.example', undefined],
  ['wss://relay.example:99999', undefined],
])('normalizeRelayUrl reads %j as %j', (text, relay) => expect(normalizeRelayUrl(text)).toBe(relay));

test('normalizeRelayList drops invalid and duplicate URLs', () => {
  expect(normalizeRelayList(['b.example', 'nonsense://x', 'wss://a.example/', 'WSS://B.example'])).toEqual([
    'wss://b.example',
    'wss://a.example',
  ]);
});

test.each([
  ['wss://relay.example', 'relay.example'],
  ['ws://relay.example:81/a', 'ws%3Arelay.example%3A81%2Fa'],
] as [RelayUrl, string][])(
  'encodeRelayForRoute and decodeRelayFromRoute convert %s to %s and back',
  (relay, segment) => {
    expect(encodeRelayForRoute(relay)).toBe(segment);
    expect(decodeRelayFromRoute(segment)).toBe(relay);
  },
);
