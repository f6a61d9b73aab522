import { expect, test } from 'vitest';
import type { Pubkey } from './contracts/ids.ts';
import { activeRealtimePeers, encodePeerAdvert, parsePeerAdvert, type SentPeerAdvert } from './realtime-peers.ts';

const topic = 'A'.repeat(52);
const ad = (author: string, ms: number, address?: string, of = topic): SentPeerAdvert => ({
  author: author as Pubkey,
  advert: { topic: of, address },
  ms,
});

test.each([
  ['nobody', [], []],
  ['who came last comes first', [ad('ana', 1, 'A'), ad('bo', 2, 'B')], ['B', 'A']],
  ['who has left is gone', [ad('ana', 1, 'A'), ad('ana', 2)], []],
  ['whoever leaves in the same moment too', [ad('ana', 1), ad('ana', 1, 'A')], []],
  ['who has moved is at the last place', [ad('ana', 2, 'B'), ad('ana', 1, 'A')], ['B']],
  ['oneself is nobody', [ad('me', 1, 'A')], []],
  ['another topic is elsewhere', [ad('ana', 1, 'A', 'B'.repeat(52))], []],
  ['a date far ahead does not count yet', [ad('ana', 1, 'A'), ad('ana', 3_600_001)], ['A']],
])('peers: %s', (_, adverts, addresses) => expect(activeRealtimePeers(adverts, topic, 'me', 0)).toEqual(addresses));

test.each([
  [`{"op":"ad","topic":"${topic}","addr":"MFRGG"}`, { topic, address: 'MFRGG' }],
  [`{"op":"left","topic":"${topic}"}`, { topic }],
  [`{"op":"ad","topic":"${topic}"}`, undefined],
  [`{"op":"ad","topic":"${topic}","addr":"${'A'.repeat(2_049)}"}`, undefined],
  [`{"op":"left","topic":"chess"}`, undefined],
  ['{"move":"e4"}', undefined],
  ['e4', undefined],
])('%.60s tells where somebody is, or nothing', (text, advert) => {
  expect(parsePeerAdvert(text)).toEqual(advert);
  expect(advert && encodePeerAdvert(advert)).toBe(advert && text);
});
