// Parses and plans the entries with which members state their interests and knowledge. Each fact has its own entry, of
// which the newest one counts.
import { type CommunityId, isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { APP_DATA, appDataLabel } from '#src/community/protocol/app-data/app-data-streams.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { isAreaId, isCategoryId } from '../catalog/parse-catalog.ts';
import { ABOUT_FIELDS, type AboutField } from '../catalog/types.ts';
import { ABOUT_VALUES, type MemberFacets, NO_FACETS } from './member-facets.ts';

const MAX_NAME_LENGTH = 256;
const FIELDS: ReadonlySet<string> = new Set(['op', 'rel', 'areaId', 'field', 'value', 'subject']);

type AreaRelation = 'interest' | 'competence' | 'state' | 'verified';

interface AreaFacet {
  readonly rel: AreaRelation;
  readonly areaId: string;
  /** Id of a state. */
  readonly value?: string | undefined;
  /** The member whose knowledge is confirmed by the author. */
  readonly subject?: Pubkey | undefined;
}
interface AboutFacet {
  readonly rel: 'about';
  readonly field: AboutField;
  readonly value?: string | undefined;
}
/** The fact that an entry states or retracts. */
type Facet = AreaFacet | AboutFacet;

export interface FacetEntry {
  readonly name: string;
  readonly author: Pubkey;
  readonly ms: number;
  readonly rumorId: string;
  readonly isSet: boolean;
  readonly facet: Facet;
  /** Includes unknown fields. */
  readonly content: Readonly<Record<string, unknown>>;
}

/** An entry to be published. */
export interface FacetDraft {
  readonly name: string;
  readonly content: Readonly<Record<string, unknown>>;
}

function nameOf(communityId: CommunityId, facet: Facet): string {
  const label = appDataLabel(APP_DATA.facets, communityId);
  if (facet.rel === 'about') return `${label}:about:${facet.field}`;
  return [label, facet.rel, facet.areaId, ...(facet.subject ? [facet.subject] : [])].join(':');
}

/** `undefined` if the name doesn't match the content, because the entry would otherwise replace a different one. */
function parseFacetEntry(
  { author, content: json, ms, rumorId, tags }: Pick<PlainRumor, 'author' | 'content' | 'ms' | 'rumorId' | 'tags'>,
  communityId: CommunityId,
): FacetEntry | undefined {
  const name = tagValue(tags, 'd') ?? '';
  const content = name.length <= MAX_NAME_LENGTH ? parseJsonObject(json) : undefined;
  if (!content || (content['op'] !== 'set' && content['op'] !== 'unset')) return undefined;
  const isSet = content['op'] === 'set';
  const facet = readFacet(content, isSet);
  if (!facet || nameOf(communityId, facet) !== name) return undefined;
  return { name, author, ms, rumorId, isSet, facet, content };
}

function readFacet(content: Readonly<Record<string, unknown>>, isSet: boolean): Facet | undefined {
  const { areaId, rel, subject, value } = content;
  if (rel === 'about') {
    const field = ABOUT_FIELDS.find((known) => known === content['field']);
    if (!field) return undefined;
    if (!isSet) return { rel, field };
    const isValue = isAreaId(value) || (typeof value === 'string' && ABOUT_VALUES[field].includes(value));
    return isValue ? { rel, field, value } : undefined;
  }
  if (!isAreaId(areaId)) return undefined;
  if (rel === 'verified') return isHex64(subject) ? { rel, areaId, subject: subject as Pubkey } : undefined;
  if (rel === 'state') {
    if (!isSet) return { rel, areaId };
    return isCategoryId(value) ? { rel, areaId, value } : undefined;
  }
  return rel === 'interest' || rel === 'competence' ? { rel, areaId } : undefined;
}

/** The newest entry for each author and name, including retractions. */
export function latestFacetEntries(rumors: readonly PlainRumor[], communityId: CommunityId): FacetEntry[] {
  const latest = new Map<string, FacetEntry>();
  for (const rumor of rumors) {
    const entry = parseFacetEntry(rumor, communityId);
    if (!entry) continue;
    const slot = `${entry.author} ${entry.name}`;
    const known = latest.get(slot);
    if (!known || entry.ms > known.ms || (entry.ms === known.ms && entry.rumorId > known.rumorId)) {
      latest.set(slot, entry);
    }
  }
  return [...latest.values()];
}

/** What the author has stated in their entries. Ignores the community's rules. */
export function statedFacets(latest: readonly FacetEntry[]): MemberFacets {
  const interest = new Set<string>();
  const competence = new Set<string>();
  const states = new Map<string, string>();
  const about: Partial<Record<AboutField, string>> = {};
  for (const { facet, isSet } of latest) {
    if (!isSet) continue;
    if (facet.rel === 'about') about[facet.field] = facet.value!;
    else if (facet.rel === 'state') states.set(facet.areaId, facet.value!);
    else if (facet.rel === 'interest') interest.add(facet.areaId);
    else if (facet.rel === 'competence') competence.add(facet.areaId);
  }
  return { ...NO_FACETS, interest, competence, states, ...about };
}

/** The entries that change the author's choices from `current` to `next`. */
export function planFacetEntries(
  communityId: CommunityId,
  latest: readonly FacetEntry[],
  current: MemberFacets,
  next: MemberFacets,
): FacetDraft[] {
  const known = new Map(latest.map((entry) => [entry.name, entry.content]));
  const write = (isSet: boolean, facet: Facet): FacetDraft => {
    const name = nameOf(communityId, facet);
    // Keeps fields that other apps have added.
    const more = Object.entries(known.get(name) ?? {}).filter(([key]) => !FIELDS.has(key));
    const { value, ...fields } = facet;
    return {
      name,
      content: {
        ...Object.fromEntries(more),
        op: isSet ? 'set' : 'unset',
        ...fields,
        ...(isSet && value && { value }),
      },
    };
  };
  const sets = (['interest', 'competence'] as const).flatMap((rel) => [
    ...[...next[rel]].flatMap((areaId) => (current[rel].has(areaId) ? [] : write(true, { rel, areaId }))),
    ...[...current[rel]].flatMap((areaId) => (next[rel].has(areaId) ? [] : write(false, { rel, areaId }))),
  ]);
  const states = [...new Set([...current.states.keys(), ...next.states.keys()])].flatMap((areaId) => {
    const value = next.states.get(areaId);
    return value === current.states.get(areaId) ? [] : write(value !== undefined, { rel: 'state', areaId, value });
  });
  const about = ABOUT_FIELDS.flatMap((field) =>
    next[field] === current[field] ? [] : write(next[field] !== undefined, { rel: 'about', field, value: next[field] }),
  );
  return [...sets, ...states, ...about];
}
