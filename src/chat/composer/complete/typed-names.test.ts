import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { mentionTypedNames } from './typed-names.ts';

const personOf = (digit: string, name: string) => ({ pubkey: digit.repeat(64) as Pubkey, metadata: { name } });
const people = [personOf('a', 'Inês'), personOf('b', 'Bo'), personOf('c', 'Sam'), personOf('d', 'sam')];
const crew = { id: 'e'.repeat(64), name: 'Night crew' };
const bo = `nostr:${safeNpubEncode('b'.repeat(64))}`;
const ines = `nostr:${safeNpubEncode('a'.repeat(64))}`;

test.each([
  ['people by their names', '@bo, ask @Ines', { content: `${bo}, ask ${ines}`, tags: [] }],
  ['a role', '@Night crew: tea', { content: '@Night crew: tea', tags: [['role', crew.id]] }],
  ['everyone', 'Tea, @everyone', { content: 'Tea, @everyone', tags: [] }],
  ['nobody in an address', 'bo@bo.example', { content: 'bo@bo.example', tags: [] }],
  ['none of two with one name', '@sam', undefined],
  ['nobody who is not known yet', '@bo and @zoe', undefined],
])('a text typed in full mentions %s', (_, text, named) =>
  expect(mentionTypedNames(text, people, [crew])).toEqual(named),
);
