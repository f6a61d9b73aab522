import { expect, test } from 'vitest';
import { importCatalog, joinCatalogs } from './join-catalogs.ts';
import { parseAreasCatalog } from './parse-catalog.ts';
import { catalogFingerprint, serializeAreasCatalog } from './serialize-catalog.ts';
import type { AreasCatalog, CatalogArea, CatalogContent } from './types.ts';

const id = (digit: string) => digit.repeat(32);
const names = (en: string) => ({ en });
const read = (json: unknown): AreasCatalog => parseAreasCatalog(JSON.parse(JSON.stringify(json)))!;
const state = (more: object = {}) => ({ id: 'new', names: names('New'), placement: 'interests', ...more });

const CRAFTS = { names: names('Crafts'), states: [state()], competence: true };
const wood = { kind: 'direction', category: 'crafts', names: names('Wood') };
const stored = {
  v: 1,
  motto: 'kept',
  categories: { crafts: CRAFTS },
  areas: { [id('a')]: { ...wood, colour: 'brown' }, [id('b')]: { ...wood, names: names('Iron') } },
};

test.each([
  ['a list', []],
  ['another version', { v: 2, areas: {} }],
  ['a catalog without areas', { v: 1 }],
])('parseAreasCatalog rejects %s', (_, json) => expect(parseAreasCatalog(json)).toBeUndefined());

test.each([
  ['an id in capitals', { [id('A')]: wood }, []],
  ['an area of an unknown kind', { [id('a')]: { ...wood, kind: 'x' } }, []],
  ['a deleted area', { [id('a')]: { ...wood, deleted: true } }, []],
  ['a merged area', { [id('a')]: { ...wood, mergedInto: id('b') } }, []],
  ['an area whose only name has 201 bytes', { [id('a')]: { ...wood, names: names('é'.repeat(100) + 'a') } }, []],
  [
    'a name that is too long, but keeps the other names',
    { [id('a')]: { ...wood, names: { en: 'a'.repeat(201), de: 'Holz' } } },
    [{ names: { de: 'Holz' } }],
  ],
  ['a discipline in an unknown category', { [id('a')]: { ...wood, kind: 'discipline', category: 'x' } }, []],
  ['a discipline without a category or parent', { [id('a')]: { kind: 'discipline', names: names('x') } }, []],
  [
    'no discipline below a direction',
    {
      [id('d')]: { ...wood, category: undefined },
      [id('a')]: { kind: 'discipline', names: names('x'), parent: id('d') },
    },
    [{ id: id('d') }, { id: id('a'), group: id('d') }],
  ],
  [
    'the competence flag of a leisure area',
    { [id('a')]: { ...wood, kind: 'leisure', competence: true } },
    [{ competence: false }],
  ],
])('parseAreasCatalog drops %s', (_, areas, expected) => {
  const read = parseAreasCatalog({ ...stored, areas })!.areas;
  expect(read).toHaveLength(expected.length);
  expect(read).toMatchObject(expected);
});

test('parseAreasCatalog drops duplicate and invalid states of a category', () => {
  const states = [state(), state({ names: names('Again') }), state({ id: 'x', placement: 'top' }), 'y'];
  const { categories } = read({
    v: 1,
    areas: {},
    categories: { ['__proto__']: 1, 'a b': CRAFTS, c: { ...CRAFTS, states } },
  });
  expect(categories?.map(({ id: each, states: kept }) => [each, kept.length])).toEqual([['c', 1]]);
});

test('serializeAreasCatalog keeps unknown fields and marks removed areas as deleted', () => {
  const { areas, ...catalog } = read(stored);
  const less = { ...catalog, areas: areas.slice(0, 1) };
  const json = serializeAreasCatalog(less);
  expect(json).toMatchObject({
    motto: 'kept',
    areas: { [id('a')]: { colour: 'brown', names: names('Wood') }, [id('b')]: { deleted: true } },
  });
  expect(read(json).areas).toHaveLength(1);
  expect(catalogFingerprint(read(json))).toBe(JSON.stringify(json));
  // Importing an older file restores it.
  const restored = read(serializeAreasCatalog(importCatalog(read(json), read(stored))));
  expect(restored.areas.map((area) => area.id)).toEqual([id('a'), id('b')]);
});

test('serializeAreasCatalog does not restore an about field that was removed', () => {
  const gender = read({ ...stored, categories: { crafts: { ...CRAFTS, aboutField: 'gender' } } });
  const own = { ...gender, categories: gender.categories!.map(({ aboutField: _gone, ...category }) => category) };
  expect(read(serializeAreasCatalog(own)).categories).toEqual(own.categories);
});

const was = read(stored);
const withArea = (content: CatalogContent, at: number, changes: Partial<CatalogArea>): CatalogContent => ({
  ...content,
  areas: content.areas.map((area, index) => (index === at ? { ...area, ...changes } : area)),
});
const [first, second] = was.areas as [CatalogArea, CatalogArea];
const added = (digit: string): CatalogContent => ({ ...was, areas: [...was.areas, { ...first, id: id(digit) }] });

test.each<[string, CatalogContent, CatalogContent, unknown]>([
  ['the new areas of both editors', added('c'), added('d'), [{}, {}, { id: id('d') }, { id: id('c') }]],
  [
    'translations of one name by both editors',
    withArea(was, 0, { names: { en: 'Wood', de: 'Holz' } }),
    withArea(was, 0, { names: { en: 'Wood', fr: 'Bois' } }),
    [{ names: { en: 'Wood', de: 'Holz', fr: 'Bois' } }, {}],
  ],
  [
    'a deletion and a change to another area',
    { ...was, areas: [first] },
    withArea(was, 0, { emoji: '🪵' }),
    [{ id: first.id, emoji: '🪵' }],
  ],
  ['a deletion by the other editor', withArea(was, 1, { emoji: '⚒' }), { ...was, areas: [first] }, [{ id: first.id }]],
  [
    'a new order and a new area',
    { ...was, areas: [second, first] },
    added('d'),
    [{ id: second.id }, {}, { id: id('d') }],
  ],
])('joinCatalogs keeps %s', (_, own, others, expected) => {
  const joined = joinCatalogs(was, own, others);
  expect(joined.areas).toMatchObject(expected as object[]);
  expect(joinCatalogs(was, own, joined)).toEqual(joined);
});
