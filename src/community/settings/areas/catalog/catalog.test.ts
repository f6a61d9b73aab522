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
  ['no areas', { v: 1 }],
])('%s is no catalog', (_, json) => expect(parseAreasCatalog(json)).toBeUndefined());

test.each([
  ['an id in capitals', { [id('A')]: wood }, []],
  ['a kind that nobody knows', { [id('a')]: { ...wood, kind: 'x' } }, []],
  ['one that was deleted', { [id('a')]: { ...wood, deleted: true } }, []],
  ['one that was merged', { [id('a')]: { ...wood, mergedInto: id('b') } }, []],
  ['a name of 201 bytes', { [id('a')]: { ...wood, names: names('é'.repeat(100) + 'a') } }, []],
  [
    'only that name',
    { [id('a')]: { ...wood, names: { en: 'a'.repeat(201), de: 'Holz' } } },
    [{ names: { de: 'Holz' } }],
  ],
  ['what a category held that is none', { [id('a')]: { ...wood, kind: 'discipline', category: 'x' } }, []],
  ['a discipline that belongs nowhere', { [id('a')]: { kind: 'discipline', names: names('x') } }, []],
  [
    'not a discipline below a direction',
    {
      [id('d')]: { ...wood, category: undefined },
      [id('a')]: { kind: 'discipline', names: names('x'), parent: id('d') },
    },
    [{ id: id('d') }, { id: id('a'), group: id('d') }],
  ],
  ['what leisure would know', { [id('a')]: { ...wood, kind: 'leisure', competence: true } }, [{ competence: false }]],
])('readers leave out %s', (_, areas, expected) => {
  const read = parseAreasCatalog({ ...stored, areas })!.areas;
  expect(read).toHaveLength(expected.length);
  expect(read).toMatchObject(expected);
});

test('states count once and only where they are whole', () => {
  const states = [state(), state({ names: names('Again') }), state({ id: 'x', placement: 'top' }), 'y'];
  const { categories } = read({
    v: 1,
    areas: {},
    categories: { ['__proto__']: 1, 'a b': CRAFTS, c: { ...CRAFTS, states } },
  });
  expect(categories?.map(({ id: each, states: kept }) => [each, kept.length])).toEqual([['c', 1]]);
});

test('what this version doesn’t know stays, and what is deleted stays so', () => {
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

test('an about field that was taken away doesn’t come back', () => {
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
  ['two new areas', added('c'), added('d'), [{}, {}, { id: id('d') }, { id: id('c') }]],
  [
    'one name in two languages',
    withArea(was, 0, { names: { en: 'Wood', de: 'Holz' } }),
    withArea(was, 0, { names: { en: 'Wood', fr: 'Bois' } }),
    [{ names: { en: 'Wood', de: 'Holz', fr: 'Bois' } }, {}],
  ],
  [
    'a deletion and a change elsewhere',
    { ...was, areas: [first] },
    withArea(was, 0, { emoji: '🪵' }),
    [{ id: first.id, emoji: '🪵' }],
  ],
  ['what others have deleted', withArea(was, 1, { emoji: '⚒' }), { ...was, areas: [first] }, [{ id: first.id }]],
  ['an order and a new area', { ...was, areas: [second, first] }, added('d'), [{ id: second.id }, {}, { id: id('d') }]],
])('two people at once keep %s', (_, own, others, expected) => {
  const joined = joinCatalogs(was, own, others);
  expect(joined.areas).toMatchObject(expected as object[]);
  expect(joinCatalogs(was, own, joined)).toEqual(joined);
});
