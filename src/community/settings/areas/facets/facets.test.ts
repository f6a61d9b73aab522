import { expect, test } from 'vitest';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { parseAreasCatalog } from '../catalog/parse-catalog.ts';
import type { AreaCategory, CatalogArea } from '../catalog/types.ts';
import { latestFacetEntries, planFacetEntries, statedFacets } from './facet-entries.ts';
import { foldMemberFacets } from './fold-facets.ts';
import {
  applyFacetChange,
  areaPlacementOf,
  areaStateOf,
  cycleAreaState,
  cycleLanguage,
  type MemberFacets,
  NO_FACETS,
  toggleCompetence,
  toggleInterest,
} from './member-facets.ts';

const [WOOD, IRON, CHESS] = ['a', 'b', 'c'].map((digit) => digit.repeat(32)) as [string, string, string];
const [ANA, BEN, ROOT] = ['1', '2', '3'].map((digit) => digit.repeat(64)) as [Pubkey, Pubkey, Pubkey];
const TOWN = 'f'.repeat(64) as CommunityId;
const LABEL = `app.ostrel.facets.v1:${TOWN}`;
const names = { en: 'x' };
const catalog = parseAreasCatalog({
  v: 1,
  areas: {
    [WOOD]: { kind: 'direction', names },
    [IRON]: { kind: 'direction', names },
    [CHESS]: { kind: 'game', names },
  },
})!;

let count = 0;
const entry = (author: Pubkey, name: string, content: object, ms = 0): PlainRumor =>
  ({
    author,
    ms,
    rumorId: String(++count).padStart(64, '0'),
    tags: [['d', `${LABEL}:${name}`]],
    content: JSON.stringify(content),
  }) as unknown as PlainRumor;
const likes = (author: Pubkey, areaId: string, op = 'set', ms = 0) =>
  entry(author, `interest:${areaId}`, { op, rel: 'interest', areaId }, ms);
const confirms = (author: Pubkey, areaId: string, subject = ANA) =>
  entry(author, `verified:${areaId}:${subject}`, { op: 'set', rel: 'verified', areaId, subject });

const fold = (...entries: PlainRumor[]) => {
  const rules = { catalog, isMember: (one: Pubkey) => one !== BEN, canVerify: (one: Pubkey) => one === ROOT };
  return foldMemberFacets(entries, TOWN, rules).get(ANA);
};

test.each([
  ['an interest', [likes(ANA, WOOD)], { interest: new Set([WOOD]) }],
  ['no interest that was removed', [likes(ANA, WOOD), likes(ANA, WOOD, 'unset', 1)], undefined],
  [
    'the later of two entries with the same time',
    [likes(ANA, WOOD, 'unset'), likes(ANA, WOOD)],
    { interest: new Set([WOOD]) },
  ],
  [
    'no entry stored under the name of another area',
    [entry(ANA, `interest:${IRON}`, { op: 'set', rel: 'interest', areaId: WOOD })],
    undefined,
  ],
  ['no unknown area', [likes(ANA, 'e'.repeat(32))], undefined],
  ['an area verified by staff, also without a request', [confirms(ROOT, WOOD)], { verified: new Set([WOOD]) }],
  ['no area verified by a member without the permission', [confirms(ANA, WOOD)], undefined],
  ['no verified game', [confirms(ROOT, CHESS)], undefined],
  ['an age', [entry(ANA, 'about:age', { op: 'set', rel: 'about', field: 'age', value: '50+' })], { age: '50+' }],
  ['no invalid age', [entry(ANA, 'about:age', { op: 'set', rel: 'about', field: 'age', value: '<b>' })], undefined],
])('foldMemberFacets returns %s', (_, entries, expected) => {
  const shown = expected && { ...NO_FACETS, ...expected };
  expect(fold(...entries)).toEqual(shown);
});

test('foldMemberFacets ignores users who are not members', () => {
  const rules = { catalog, isMember: (one: Pubkey) => one !== BEN, canVerify: () => true };
  expect(foldMemberFacets([likes(BEN, WOOD), confirms(ROOT, WOOD, BEN)], TOWN, rules).size).toBe(0);
});

test('planFacetEntries writes only changed entries, and keeps their unknown fields', () => {
  const known = latestFacetEntries(
    [likes(ANA, WOOD), entry(ANA, `state:${IRON}`, { op: 'set', rel: 'state', areaId: IRON, value: 'new', note: 7 })],
    TOWN,
  );
  const current = statedFacets(known);
  const next: MemberFacets = { ...current, competence: new Set([WOOD]), states: new Map(), gender: 'f' };
  expect(planFacetEntries(TOWN, known, current, next)).toEqual([
    { name: `${LABEL}:competence:${WOOD}`, content: { op: 'set', rel: 'competence', areaId: WOOD } },
    { name: `${LABEL}:state:${IRON}`, content: { note: 7, op: 'unset', rel: 'state', areaId: IRON } },
    { name: `${LABEL}:about:gender`, content: { op: 'set', rel: 'about', field: 'gender', value: 'f' } },
  ]);
  expect(planFacetEntries(TOWN, known, current, current)).toEqual([]);
});

test('applyFacetChange keeps choices made on another device', () => {
  const was: MemberFacets = { ...NO_FACETS, interest: new Set([WOOD]), age: '50+' };
  const own = { ...toggleInterest(toggleInterest(was, WOOD), IRON), states: new Map([[CHESS, 'new']]) };
  const now: MemberFacets = { ...toggleCompetence(was, CHESS), gender: 'f', age: undefined };
  expect(applyFacetChange({ was, own }, now)).toEqual({
    ...NO_FACETS,
    interest: new Set([CHESS, IRON]),
    competence: new Set([CHESS]),
    states: new Map([[CHESS, 'new']]),
    gender: 'f',
  });
});

test('cycleLanguage and cycleAreaState step through the states of an area', () => {
  const spoken = cycleLanguage(NO_FACETS, WOOD);
  const learned = cycleLanguage(spoken, WOOD);
  expect([spoken.competence.has(WOOD), learned.competence.has(WOOD), learned.interest.has(WOOD)]).toEqual([
    true,
    false,
    true,
  ]);
  expect(cycleLanguage(learned, WOOD)).toEqual(NO_FACETS);

  const area = { id: WOOD, kind: 'direction', names, competence: true, aboutValue: IRON } satisfies CatalogArea;
  const states = [
    { id: 'wish', names, placement: 'interests', legacyRel: 'interest' },
    { id: 'busy', names, placement: 'hidden' },
  ] as const;
  const category: AreaCategory = { id: 'c', names, states, competence: true };
  const wished = cycleAreaState(NO_FACETS, area, category);
  const busy = cycleAreaState(wished, area, category);
  const seen = [wished, busy].map((facets) => [
    areaStateOf(facets, area, category)?.id,
    areaPlacementOf(facets, area, category),
  ]);
  expect(seen).toEqual([
    ['wish', 'interests'],
    ['busy', 'hidden'],
  ]);
  expect(areaPlacementOf(toggleCompetence(busy, WOOD), area, category)).toBe('competencies');
  expect(cycleAreaState(busy, area, category)).toEqual(NO_FACETS);

  const gender: AreaCategory = { ...category, aboutField: 'gender' };
  const said = cycleAreaState(NO_FACETS, area, gender);
  expect([said.gender, cycleAreaState(said, area, gender).gender]).toEqual([IRON, undefined]);
});
