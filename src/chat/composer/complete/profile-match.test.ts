import { expect, test } from 'vitest';
import type { ProfileMetadata } from '#src/core/profiles/author-profile.ts';
import { profileMatchScore, profileMatchesQuery, rankProfiles } from './profile-match.ts';

const person = (metadata: ProfileMetadata, pubkey = 'p') => ({ pubkey, metadata });

test.each<[query: string, metadata: ProfileMetadata, score: number | undefined]>([
  ['an', { name: 'Anna' }, 0],
  ['bo', { name: 'Anna', display_name: 'Anna_Bo' }, 1],
  ['an', { name: 'x', nip05: 'anna@e.example' }, 2],
  ['nn', { name: 'Anna' }, 3],
  ['exa', { name: 'x', nip05: 'anna@e.example' }, 4],
  ['_', { name: 'x', nip05: '_@e.example' }, 4],
  ['ÉL', { name: 'élan' }, 0],
  ['ines so', { name: 'Inês Sørensen' }, 1],
  ['anna exa', { name: 'Anna', nip05: 'a@e.example' }, 4],
  ['anna bob', { name: 'Anna' }, undefined],
  ['  ', { name: 'Anna' }, undefined],
])('the query %j matches %j with the score %s', (query, metadata, score) => {
  const found = profileMatchesQuery(person(metadata), query) ? profileMatchScore(person(metadata), query) : undefined;
  expect(found).toBe(score);
});

test('rankProfiles sorts by score, then by name, then by pubkey', () => {
  const people = [
    person({ name: 'Joanna' }),
    person({ display_name: 'anton' }),
    person({ name: 'Ann' }),
    person({}, 'b'),
    person({}, 'a'),
  ];
  expect(rankProfiles(people, 'an', 2)).toEqual(rankProfiles(people, 'an').slice(0, 2));
  const ranked = rankProfiles(people, 'an').map(
    ({ metadata, pubkey }) => metadata.name ?? metadata.display_name ?? pubkey,
  );
  expect(ranked).toEqual(['Ann', 'anton', 'Joanna', 'a', 'b']);
});
