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
  ['users by their names', '@bo, ask @Ines', { content: `${bo}, ask ${ines}`, tags: [] }],
  ['a role', '@Night crew: tea', { content: '@Night crew: tea', tags: [['role', crew.id]] }],
  ['everyone', 'Tea, @everyone', { content: 'Tea, @everyone', tags: [] }],
  ['no user in an email address', 'bo@bo.example', { content: 'bo@bo.example', tags: [] }],
  ['no user if two have the same name', '@sam', undefined],
  ['no user if one of the names is unknown', '@bo and @zoe', undefined],
])('mentionTypedNames mentions %s', (_, text, named) => expect(mentionTypedNames(text, people, [crew])).toEqual(named));
