import { expect, test } from 'vitest';
import { filterIceServers, isPrivateIceHost, isPublicServerUrl, stripPrivateCandidates } from './private-ice.ts';

test.each([
  ...['10.0.0.5', '192.168.1.2', '172.16.0.1', '100.64.0.1', '169.254.1.1', '127.0.0.1', '[fd00::1]'].map(isPrivate),
  ...['fe80::1%eth0', '::1', '::ffff:192.168.1.2', '::ffff:c0a8:102', 'printer.local', 'nas', 'localhost'].map(
    isPrivate,
  ),
  ...['100.63.0.1', '172.32.0.1', '2606:4700::1', 'media.example', '999.1.1.1', ''].map(isPublic),
])('isPrivateIceHost for %s returns %s', (host, expected) => expect(isPrivateIceHost(host)).toBe(expected));

function isPrivate(host: string): [string, boolean] {
  return [host, true];
}
function isPublic(host: string): [string, boolean] {
  return [host, false];
}

test('private addresses are removed from the candidates and ICE servers of a public server', () => {
  expect(isPublicServerUrl('wss://media.example')).toBe(true);
  expect(isPublicServerUrl('ws://localhost:7880')).toBe(false);
  const line = (address: string) => `a=candidate:1 1 udp 2130706431 ${address} 50000 typ host\r\n`;
  const [before, after] = ['v=0\r\nm=audio 9 UDP/TLS/RTP/SAVPF 111\r\n', 'a=end-of-candidates\r\n'];
  expect(stripPrivateCandidates(before + line('192.168.1.20') + line('203.0.113.7') + line('fe80::1') + after)).toBe(
    before + line('203.0.113.7') + after,
  );
  expect(
    filterIceServers([
      { urls: 'turn:10.1.1.1:3478', username: 'u' },
      { urls: ['TURNS:[fd00::1]:443?transport=tcp', 'stun:stun.example'], username: 'u' },
    ]),
  ).toEqual([{ urls: ['stun:stun.example'], username: 'u' }]);
});
