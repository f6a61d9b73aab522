import { expect, test } from 'vitest';
import {
  MAX_MESSAGES,
  NOTHING_SAID,
  parseMeshMessage,
  parseMeshPeers,
  withMeshMessage,
  type MeshMessage,
} from './fold-mesh-messages.ts';
import { formatMeshMention, mentionsMeshName, meshIdentity, profileNickname } from './mesh-identity.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';

const NOW_MS = 1_800_000_000_000;
const message = (id: string, secsAgo: number | undefined): MeshMessage => ({
  id,
  sender: 'Ada',
  content: id,
  timestamp: secsAgo === undefined ? 0 : NOW_MS - secsAgo * 1_000,
});

test.each<[string, (readonly [id: string, secsAgo: number | undefined])[], string]>([
  [
    'each message once',
    [
      ['a', 9],
      ['a', 9],
      ['b', 8],
    ],
    'a9 b8',
  ],
  [
    'messages sorted by time, then by arrival',
    [
      ['a', 5],
      ['b', 9],
      ['c', 5],
    ],
    'b9 a5 c5',
  ],
  [
    'a message without a time or with a future time as sent now',
    [
      ['a', -999],
      ['b', undefined],
      ['c', 1],
    ],
    'c1 a0 b0',
  ],
])('the mesh room shows %s', (_, arrived, shown) => {
  const rooms = arrived.reduce(
    (known, [id, secsAgo]) => withMeshMessage(known, message(id, secsAgo), null, NOW_MS),
    NOTHING_SAID,
  );
  expect(rooms.messages.map((row) => row.id + (NOW_MS / 1_000 - row.created_at)).join(' ')).toBe(shown);
});

test('withMeshMessage drops the oldest message when the room is full', () => {
  const full = {
    ...NOTHING_SAID,
    messages: Array.from({ length: MAX_MESSAGES }, (_, at) => ({ ...row, id: `${at}` })),
  };
  const { messages } = withMeshMessage(full, message('new', 0), null, NOW_MS);
  expect([messages.length, messages[0]?.id, messages.at(-1)?.id]).toEqual([MAX_MESSAGES, '1', 'new']);
});
const row = { pubkey: 'x', created_at: 1, kind: 9, tags: [], content: '' };

test('parseMeshMessage and parseMeshPeers skip malformed entries', () => {
  expect(parseMeshMessage({ id: 1, sender: 'Ada', content: 'x' })).toBeUndefined();
  expect(parseMeshPeers({ peers: [null, { peerID: 'a', nickname: 'Ada' }] })).toEqual([
    { peerID: 'a', nickname: 'Ada' },
  ]);
});

test('meshIdentity returns a name, a colour and the end of the peer id', () => {
  expect(meshIdentity('A1B2C3D4E5F60718', ' Ada\u202e ')).toEqual({ name: 'Ada', color: '#d9d56c', suffix: '0718' });
  expect(meshIdentity('0f1e2d3c4b5a6978')).toEqual({ name: 'anon0f1e', color: '#d96cc5', suffix: '6978' });
  expect(formatMeshMention(meshIdentity('A1B2C3D4E5F60718', 'Ada'))).toBe('@Ada#0718');
});

test.each([
  ['hi @Ada#0AbC', true],
  ['@Jürgen.2#0abc!', true],
  ['@Ada#0abd', false],
  ['Ada#0abc', false],
])('mentionsMeshName for %j returns %s', (text, isMeant) => expect(mentionsMeshName(text, 'FF0ABC')).toBe(isMeant));

test.each([
  [{ display_name: ' Ada L. ', name: 'ada' }, 'Ada L.'],
  [{ display_name: ' ', name: 'ada' }, 'ada'],
  [undefined, 'sarvik-abababab'],
])('profileNickname for %j returns %s', (metadata, name) =>
  expect(profileNickname('ab'.repeat(32) as Pubkey, metadata)).toBe(name),
);
