// The site's community has moved, and its former relays are gone. A member who was away comes back.
import 'fake-indexeddb/auto';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '#src/core/clock.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { openScreens } from '#src/core/relay/screen-relay.fixture.ts';
import { currentControlStreamKey } from '#src/community/protocol/editions/control-stream-keys.ts';
import { deriveBaseRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import { EDITION, STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { deletedAnnouncement } from '#src/community/sync/rekey/deleted-announcement.fixture.ts';
import { type KeyCommunity, openKeyCommunity } from '#src/community/sync/rekey/key-community.fixture.ts';
import { startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import type { ReturningMember } from './returning-member.fixture.tsx';

const site = vi.hoisted(() => ({ relays: [] as string[], hasCommunity: true }));
vi.mock('#src/core/config/relays.ts', async (load) => ({ ...(await load<object>()), CONFIGURED_RELAYS: site.relays }));
vi.mock('#src/core/config/build-config.ts', async (load) => ({
  ...(await load<object>()),
  isConfiguredCommunity: () => site.hasCommunity,
}));

let harbour: KeyCommunity;
let next: TestRelay;
/** A relay of the organiser whom the owner has banned. */
let trap: TestRelay;

beforeEach(async () => {
  harbour = await openKeyCommunity();
  [next, trap] = [await startTestRelay(), await startTestRelay()];
  onTestFinished(async () => {
    await harbour.close();
    await Promise.all([next.close(), trap.close()]);
  });
  site.relays.splice(0, 1, next.url);
  site.hasCommunity = true;
});

const name = (relay: TestRelay) => JSON.stringify({ name: 'Harbour', relays: [relay.url] });

/**
 * The organiser names another relay. The owner bans them, changes the keys and moves the community. Resolves to the ban
 * and the announcement of the new keys, which are signed with keys that the organiser has too.
 */
async function moveAndBan(): Promise<readonly NostrEvent[]> {
  const { community, deviceOf, members, relays } = harbour;
  const organiser = await deviceOf('mod');
  await organiser.write(EDITION.metadata, community.id, name(trap));
  const earlier = new Set(relays.flatMap(({ events }) => events.map(({ id }) => id)));
  const owner = await deviceOf('owner');
  await owner.ban(members.mod.pubkey);
  await owner.refound({ keep: [members.alice.pubkey], exclude: [members.mod.pubkey] });
  await owner.write(EDITION.metadata, community.id, name(next));
  const events = relays.flatMap((relay) => relay.events);
  for (const relay of [next, trap]) relay.add(...events);
  const [taken, ...gone] = relays.toReversed() as [TestRelay, ...TestRelay[]];
  taken.clear(); // Somebody else has its address by now.
  for (const relay of gone) relay.script({ down: true });
  const old = [currentControlStreamKey(community).pk, nextKeysOf(community).pk];
  return events.filter(({ id, pubkey }) => !earlier.has(id) && old.some((pk) => pk === pubkey));
}

const nextKeysOf = ({ id, root, rootEpoch }: Community) => deriveBaseRekeyPseudonymKey(root, id, rootEpoch + 1n);

async function aliceComesBack(): Promise<ReturningMember> {
  // Each device has modules of its own.
  vi.resetModules();
  vi.doUnmock('#src/core/names/databases.ts');
  vi.unstubAllGlobals();
  openScreens();
  const { comeBack } = await import('./returning-member.fixture.tsx');
  const alice = await comeBack(harbour.members.alice, harbour.community, next.url as RelayUrl);
  onTestFinished(alice.leave);
  return alice;
}

test('the member follows the owner, and not the banned organiser', async () => {
  await moveAndBan();
  const { relays, rootEpoch } = await aliceComesBack();
  await vi.waitFor(() => expect([...relays]).toEqual([harbour.community.relays.join(), next.url]));
  expect(rootEpoch()).toBe(1n);
});

test('if the organiser had the ban and the new keys deleted, the member stays on the relays where they come back', async () => {
  const hidden = await moveAndBan();
  const others = next.events.filter((event) => !hidden.includes(event));
  next.clear();
  next.add(...others, deletedAnnouncement(harbour.community));
  const { relays, rootEpoch } = await aliceComesBack();
  await vi.waitFor(() => expect(relays.size).toBe(2));
  expect([...relays].at(-1)).toContain(next.url);
  next.add(...hidden);
  await vi.waitFor(() => expect([...relays].at(-1)).toBe(next.url));
  expect(rootEpoch()).toBe(1n);
});

test("the community's entries are only read from the site's relays once these have answered about new keys", async () => {
  await moveAndBan();
  const { pk } = nextKeysOf(harbour.community);
  const asksFor = (author: string) => (filters: readonly NostrFilter[]) =>
    filters.some(({ authors }) => authors?.includes(author));
  next.script({ closeRequests: (filters) => (asksFor(pk)(filters) ? 'error: busy' : undefined) });
  await aliceComesBack();
  const isAsked = (author: string) =>
    next.received.some(([type, , ...filters]) => type === 'REQ' && asksFor(author)(filters as NostrFilter[]));
  await vi.waitFor(() => expect(isAsked(pk)).toBe(true));
  // Longer than it takes until the community counts as lost.
  await sleep(8_000);
  expect(isAsked(currentControlStreamKey(harbour.community).pk)).toBe(false);
});

test("the site's relays learn nothing about members of other communities", async () => {
  site.hasCommunity = false;
  await moveAndBan();
  const { relays } = await aliceComesBack();
  await sleep(2_000);
  expect(relays.size).toBe(1);
  const isAboutStreams = ({ kinds }: NostrFilter) => kinds?.includes(STREAM_WRAP_KIND);
  expect(next.received.filter(([, , ...filters]) => (filters as NostrFilter[]).some(isAboutStreams))).toEqual([]);
});
