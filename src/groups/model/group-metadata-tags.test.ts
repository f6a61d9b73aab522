import { expect, test } from 'vitest';
import { groupMetadataTags, lostChanges } from './group-metadata-tags.ts';

const tags = [['d', 'g'], ['name', 'Cooks'], ['private'], ['visibility', 'private'], ['livekit'], ['restricted']];

test.each([
  [{ isPrivate: false }, [['name', 'Cooks'], ['livekit'], ['restricted'], ['public'], ['visibility', 'open']]],
  [
    { isRestricted: false, about: '', isClosed: true },
    [['name', 'Cooks'], ['private'], ['visibility', 'private'], ['livekit'], ['about', ''], ['closed']],
  ],
])('groupMetadataTags applies %j and keeps all other tags', (patch, expected) =>
  expect(groupMetadataTags(patch, { tags })).toEqual(expected),
);

test.each([
  ['stands', { name: 'Chefs' }, [['name', 'Chefs']], {}],
  [
    'was overwritten with the old value',
    { name: 'Chefs', about: 'x' },
    [
      ['name', 'Cooks'],
      ['about', 'x'],
    ],
    { name: 'Chefs' },
  ],
  ['was replaced by another new value', { name: 'Chefs' }, [['name', 'Bakers']], {}],
  ['equals the old value', { name: 'Cooks', isClosed: false }, [['name', 'Cooks']], {}],
  [
    'was a flag and is partly lost',
    { isPrivate: false, isClosed: true },
    [['private'], ['closed']],
    { isPrivate: false },
  ],
])('lostChanges after a change that %s', (_, patch, after, lost) =>
  expect(lostChanges(patch, tags, after)).toEqual(lost),
);
