// Uses real relays. Covers the areas defined by staff and the choices of members.
import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { AdminDevice } from '#src/community/admin/admin-device.fixture.ts';
import { APP_DATA, currentAppDataStreamKey } from '#src/community/protocol/app-data/app-data-streams.ts';
import { buildMetadataEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { loadPlaneRumors } from '#src/community/sync/store/plane-rumors.ts';
import { AREAS_METADATA_KEY, type AreasSource, readAreasSource } from './catalog/areas-source.ts';
import { EMPTY_AREAS_CATALOG, parseAreasCatalog } from './catalog/parse-catalog.ts';
import { serializeAreasCatalog } from './catalog/serialize-catalog.ts';
import type { AreasCatalog, CatalogContent } from './catalog/types.ts';
import { newArea } from './editor/edit-catalog.ts';
import { saveCatalog } from './editor/save-catalog.ts';
import { changeFacets } from './facets/change-facets.ts';
import { latestFacetEntries, statedFacets } from './facets/facet-entries.ts';
import { NO_FACETS, toggleInterest } from './facets/member-facets.ts';

let device: AdminDevice;
beforeEach(async () => {
  device = await AdminDevice.open();
  await device.found();
});
afterEach(() => device.close());

/** Replaces the media servers. */
const files = new Map<string, string>();
const keep = async (json: string): Promise<EncryptedImageRef> => {
  const hash = String(files.size);
  files.set(hash, json);
  return { url: 'https://media.example/a', key: '', nonce: '', hash };
};
const load = async (source: AreasSource): Promise<AreasCatalog> => {
  if (source.kind !== 'file') return source.kind === 'inline' ? source.catalog : EMPTY_AREAS_CATALOG;
  const json = files.get(source.file.hash);
  if (json === undefined) throw new Error('gone');
  return parseAreasCatalog(JSON.parse(json))!;
};
const published = async () => load(readAreasSource((await device.state()).metadata));
const namesOf = ({ areas }: CatalogContent) => new Set(areas.map(({ names }) => names['en']));
const withAreas = (was: CatalogContent, ...added: string[]): CatalogContent => ({
  ...was,
  areas: [...was.areas, ...added.map((en) => newArea('direction', { names: { en } }))],
});
const save = (was: CatalogContent, own: CatalogContent) => saveCatalog(device.access(), { was, own, load, keep });

test('saveCatalog keeps the concurrent changes of two editors', async () => {
  await save(EMPTY_AREAS_CATALOG, withAreas(EMPTY_AREAS_CATALOG, 'Wood', 'Iron'));
  const was = await published();
  await save(was, withAreas(was, 'Clay'));
  await save(was, { ...was, areas: was.areas.filter(({ names }) => names['en'] !== 'Iron') });
  expect(namesOf(await published())).toEqual(new Set(['Clay', 'Wood']));

  // Another manager has just saved a change that this device hasn't received yet.
  const { headEditions, metadata } = await device.state();
  const head = headEditions.get(device.community.idHex)!;
  const now = await published();
  const rival = await keep(JSON.stringify(serializeAreasCatalog(withAreas(now, 'Glass'))));
  const content = { ...metadata!, custom: { [AREAS_METADATA_KEY]: { v: 1, blob: rival } } };
  const fields = { version: head.version + 1n, prevHash: head.selfHash, actorPubkey: device.owner.pubkey };
  const edition = buildMetadataEdition(device.community.id, content, { ...fields, createdAtSecs: nowSeconds() });
  await device.writeByHand(device.owner, edition);
  await save(now, withAreas(now, 'Paper'));
  expect(namesOf(await published())).toEqual(new Set(['Clay', 'Glass', 'Paper', 'Wood']));
});

test('saveCatalog replaces an unreadable catalog only with replacesUnreadable', async () => {
  await save(EMPTY_AREAS_CATALOG, withAreas(EMPTY_AREAS_CATALOG, 'Wood'));
  files.clear();
  const own = withAreas(EMPTY_AREAS_CATALOG, 'Iron');
  await expect(save(EMPTY_AREAS_CATALOG, own)).rejects.toThrow("Couldn't load the published catalog.");
  await saveCatalog(device.access(), { was: EMPTY_AREAS_CATALOG, own, load, keep, replacesUnreadable: true });
  expect(namesOf(await published())).toEqual(new Set(['Iron']));
});

test('changeFacets sends a member’s new choices to the relays, and no unchanged ones', async () => {
  const { community, pool, user } = device;
  const access = { community, pool, user };
  const [wood, iron] = ['a'.repeat(32), 'b'.repeat(32)];
  const { pk } = currentAppDataStreamKey(community, APP_DATA.facets);
  const news = () => device.relays.map(({ events }) => events.filter(({ pubkey }) => pubkey === pk).length);
  await changeFacets(access, { was: NO_FACETS, own: toggleInterest(NO_FACETS, wood) });
  // From a device that hasn't received the previous change.
  await changeFacets(access, { was: NO_FACETS, own: toggleInterest(NO_FACETS, iron) });
  await changeFacets(access, { was: NO_FACETS, own: toggleInterest(NO_FACETS, iron) });
  const stored = await loadPlaneRumors(community.idHex, 'appData');
  expect(statedFacets(latestFacetEntries(stored, community.idHex)).interest).toEqual(new Set([wood, iron]));
  await vi.waitFor(() => expect(news()).toEqual([2, 2]));
});
