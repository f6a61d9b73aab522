import { expect, test } from 'vitest';
import { withSynonym } from './plan-hashtag-aliases.ts';

const GROUPS = { music: ['songs'], boats: ['ships'] };

test.each<[string, string, string, object | undefined]>([
  ['begins a group', '#Radio', 'ham-radio', { ...GROUPS, radio: ['ham-radio'] }],
  ['extends one, however it is written', 'MUSIC', '#tunes', { ...GROUPS, music: ['songs', 'tunes'] }],
  ['refuses a synonym of another tag', 'radio', 'songs', undefined],
  ['refuses a synonym that has its own', 'radio', 'boats', undefined],
  ['refuses to stand for what is a synonym', 'songs', 'tunes', undefined],
  ['refuses a tag for itself', 'Radio', '#radio', undefined],
  ['refuses what is no tag', 'radio', 'ham radio', undefined],
])('withSynonym %s', (_, canonical, synonym, groups) =>
  expect(withSynonym(GROUPS, canonical, synonym)).toEqual(groups),
);
