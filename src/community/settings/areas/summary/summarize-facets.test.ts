import { expect, test } from 'vitest';
import { parseAreasCatalog } from '../catalog/parse-catalog.ts';
import { type MemberFacets, NO_FACETS } from '../facets/member-facets.ts';
import { summarizeFacets } from './summarize-facets.ts';

const id = (digit: string) => digit.repeat(32);
const area = (en: string, kind: string, more: object = {}) => ({ kind, names: { en }, ...more });
const reader = {
  locale: 'en',
  formatMessage: ({ defaultMessage }: { readonly defaultMessage: string }) => defaultMessage,
};

function read(areas: object, facets: Partial<MemberFacets>, categories?: object) {
  const catalog = parseAreasCatalog({ v: 1, areas, ...(categories && { categories }) })!;
  const summary = summarizeFacets({ ...NO_FACETS, ...facets }, catalog, reader);
  return summary?.sections.map(({ areas: own, count, groups, label }) => [
    `${label} ${count}`,
    ...own.map(({ isVerified, name }) => (isVerified ? `${name} ✓` : name)),
    ...groups.map((group) => `${group.label}: ${group.areas.map(({ name }) => name).join()}`),
  ]);
}

test('summarizeFacets lists competences first, and groups interests by their parent area', () => {
  const areas = {
    [id('a')]: area('Crafts', 'direction'),
    [id('b')]: area('Wood', 'discipline', { parent: id('a') }),
    [id('c')]: area('Iron', 'discipline', { parent: id('a') }),
    [id('d')]: area('Music', 'direction'),
    [id('e')]: area('English', 'language'),
    [id('f')]: area('Chess', 'game'),
  };
  const interest = new Set([id('a'), id('b'), id('c'), id('d'), id('f'), id('9')]);
  const facets = { interest, competence: new Set([id('b'), id('e')]), verified: new Set([id('b')]) };
  expect(read(areas, facets)).toEqual([
    ['Knows 1', 'Wood ✓'],
    ['Interests 3', 'Music', 'Crafts: Iron'],
    ['Languages 1', 'English'],
    ['Leisure 1', 'Chess'],
  ]);
  expect(read(areas, {})).toBeUndefined();
  expect(read(areas, { interest: new Set([id('9')]) })).toBeUndefined();
});

test('summarizeFacets places an area of a category by its chosen state', () => {
  const states = [
    { id: 'wish', names: { en: 'Wish' }, placement: 'interests' },
    { id: 'past', names: { en: 'Past' }, placement: 'hidden' },
  ];
  const categories = { places: { names: { en: 'Places' }, states, competence: true } };
  const place = (en: string, more: object = {}) => area(en, 'direction', { category: 'places', ...more });
  const areas = {
    [id('a')]: place('Coast'),
    [id('b')]: place('Harbour', { parent: id('a') }),
    [id('c')]: place('Hills'),
    [id('d')]: place('City'),
  };
  const chosen = new Map([
    [id('b'), 'wish'],
    [id('c'), 'past'],
  ]);
  expect(read(areas, { states: chosen, verified: new Set([id('d')]) }, categories)).toEqual([
    ['Places 1', 'City ✓'],
    ['Coast 1', 'Harbour'],
  ]);
});
