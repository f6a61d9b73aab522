import { expect, test } from 'vitest';
import { groupMetadataTags, lostChanges } from './group-metadata-tags.ts';

const tags = [['d', 'g'], ['name', 'Cooks'], ['private'], ['visibility', 'private'], ['livekit'], ['restricted']];

test.each([
  [{ isPrivate: false }, [['name', 'Cooks'], ['livekit'], ['restricted'], ['public'], ['visibility', 'open']]],
  [
    { isRestricted: false, about: '', isClosed: true },
    [['name', 'Cooks'], ['private'], ['visibility', 'private'], ['livekit'], ['about', ''], ['closed']],
  ],
])('%j changes nothing else', (patch, expected) => expect(groupMetadataTags(patch, { tags })).toEqual(expected));

test.each([
  ['stands', { name: 'Chefs' }, [['name', 'Chefs']], {}],
  [
    'was written over with the old one',
    { name: 'Chefs', about: 'x' },
    [
      ['name', 'Cooks'],
      ['about', 'x'],
    ],
    { name: 'Chefs' },
  ],
  ['was changed once more by somebody', { name: 'Chefs' }, [['name', 'Bakers']], {}],
  ['says what stood there', { name: 'Cooks', isClosed: false }, [['name', 'Cooks']], {}],
  ['was a flag', { isPrivate: false, isClosed: true }, [['private'], ['closed']], { isPrivate: false }],
])('a change that %s', (_, patch, after, lost) => expect(lostChanges(patch, tags, after)).toEqual(lost));
