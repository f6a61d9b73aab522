import { afterEach, expect, test, vi } from 'vitest';
import { fetchRelayInfo, isVelkRelayInfo, parseRelayInfo, relayInfoHttpUrl, relayInfos } from './relay-info.ts';

afterEach(() => vi.unstubAllGlobals());

test.each([
  [
    { name: 7, description: 'Sky', supported_nips: [1, '11', 42] },
    { description: 'Sky', supported_nips: [1, 42] },
  ],
  [{ limitation: { auth_required: 'yes', restricted_writes: true } }, { limitation: { restricted_writes: true } }],
  [{ limitation: 'none', other: 1 }, {}],
  [
    { fees: { admission: [{ amount: 1, unit: 'sats', period: 5 }, { amount: '1' }] } },
    { fees: { admission: [{ amount: 1, unit: 'sats', period: 5 }] } },
  ],
  [['list'], {}],
])('parseRelayInfo reads %j as %j', (document, info) =>
  expect(JSON.parse(JSON.stringify(parseRelayInfo(document)))).toEqual(info),
);

test.each([
  ['wss://relay.example', 'https://relay.example/'],
  ['ws://relay.example/a', 'http://relay.example/a'],
  ['ftp://relay.example', undefined],
  ['relay', undefined],
])('relayInfoHttpUrl(%s) is %s', (relay, url) => expect(relayInfoHttpUrl(relay)).toBe(url));

test.each([
  [{ software: 'https://git.example/Block/Velk' }, true],
  [{ supported_extensions: ['huddles'] }, true],
  [{ software: 'newlay', pairing_relay_url: 'wss://pair.example' }, true],
  [{ software: 'newlay' }, false],
  [undefined, false],
])('isVelkRelayInfo(%j) is %s', (info, isVelk) => expect(isVelkRelayInfo(info)).toBe(isVelk));

test('fetchRelayInfo stores the info of a relay, and rejects for an invalid document or HTTP error', async () => {
  const answer = vi.fn<() => Promise<Response>>();
  vi.stubGlobal('fetch', answer);
  answer.mockResolvedValueOnce(Response.json({ name: 'Roof' }));
  await fetchRelayInfo('wss://relay.example');
  expect(relayInfos.get('wss://relay.example')?.name).toBe('Roof');
  answer.mockResolvedValueOnce(Response.json([]));
  await expect(fetchRelayInfo('wss://relay.example')).rejects.toThrow('Invalid NIP-11 response');
  answer.mockResolvedValueOnce(new Response('', { status: 502 }));
  await expect(fetchRelayInfo('wss://relay.example')).rejects.toThrow('HTTP 502');
});
