import { expect, test } from 'vitest';
import { withSynonym } from './plan-hashtag-aliases.ts';

const GROUPS = { music: ['songs'], boats: ['ships'] };

test.each<[string, string, string, object | undefined]>([
  ['starts a group', '#Radio', 'ham-radio', { ...GROUPS, radio: ['ham-radio'] }],
  ['extends a group, ignoring case and #', 'MUSIC', '#tunes', { ...GROUPS, music: ['songs', 'tunes'] }],
  ['rejects a synonym of another tag', 'radio', 'songs', undefined],
  ['rejects a synonym that has synonyms', 'radio', 'boats', undefined],
  ['rejects a main tag that is a synonym', 'songs', 'tunes', undefined],
  ['rejects a tag as its own synonym', 'Radio', '#radio', undefined],
  ['rejects an invalid tag', 'radio', 'ham radio', undefined],
])('withSynonym %s', (_, canonical, synonym, groups) =>
  expect(withSynonym(GROUPS, canonical, synonym)).toEqual(groups),
);
