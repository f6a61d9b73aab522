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
  ['the latest peer first', [ad('ana', 1, 'A'), ad('bo', 2, 'B')], ['B', 'A']],
  ['no peer that has left', [ad('ana', 1, 'A'), ad('ana', 2)], []],
  ['no peer that left in the same millisecond', [ad('ana', 1), ad('ana', 1, 'A')], []],
  ['only the latest address of a peer', [ad('ana', 2, 'B'), ad('ana', 1, 'A')], ['B']],
  ['no entry for the user’s own account', [ad('me', 1, 'A')], []],
  ['no peer of another topic', [ad('ana', 1, 'A', 'B'.repeat(52))], []],
  ['a peer whose departure is dated in the future', [ad('ana', 1, 'A'), ad('ana', 3_600_001)], ['A']],
])('activeRealtimePeers returns %s', (_, adverts, addresses) =>
  expect(activeRealtimePeers(adverts, topic, 'me', 0)).toEqual(addresses),
);

test.each([
  [`{"op":"ad","topic":"${topic}","addr":"MFRGG"}`, { topic, address: 'MFRGG' }],
  [`{"op":"left","topic":"${topic}"}`, { topic }],
  [`{"op":"ad","topic":"${topic}"}`, undefined],
  [`{"op":"ad","topic":"${topic}","addr":"${'A'.repeat(2_049)}"}`, undefined],
  [`{"op":"left","topic":"chess"}`, undefined],
  ['{"move":"e4"}', undefined],
  ['e4', undefined],
])('parsePeerAdvert(%.60s) returns the advert, or undefined if it is invalid', (text, advert) => {
  expect(parsePeerAdvert(text)).toEqual(advert);
  expect(advert && encodePeerAdvert(advert)).toBe(advert && text);
});
