import type { CommunityId, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayClient, RelayPool } from '#src/core/contracts/relay.ts';
import { communityGuestbookScope } from '#src/core/names/wire-scopes.ts';
import { patientRelay } from '#src/core/relay/patient-relay.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { type GivenRoots, givenRoots } from '#src/community/protocol/guestbook/given-roots.ts';
import { parseSnapshotMembers, parseSnapTag } from '#src/community/protocol/guestbook/guestbook-entries.ts';
import { guestbookAuthorityMap } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { isWholeList } from '#src/community/protocol/guestbook/latest-guestbook-states.ts';
import { GUESTBOOK_SNAPSHOT_KIND } from '#src/community/protocol/kinds.ts';
import type { Community, HeldRoot, OpenedRumorRow, PlainRumor } from '#src/community/protocol/types.ts';
import { waitForStreamAuth } from '../../history/wait-for-stream-auth.ts';
import { fillGuestbookAddresses } from '../../store/guestbook-addresses.ts';
import { loadPlaneRumors } from '../../store/plane-rumors.ts';
import { loadFoldedControlState } from '../fold-control.ts';
import { formerGuestbooksReady, mayListBeLost, noteReadGuestbook, unreadFormerRoots } from './former-guestbooks.ts';
import { isLookupAwaited, subscribeHolds } from './held-authors.ts';
import { formerGuestbookScope, type PlaneScope } from './plane-scope.ts';
import { readPlaneBatch } from './read-plane-batch.ts';

type Pool = Pick<RelayPool, 'relay'>;

const MAX_WALKS = 20;
/** For each list. People who were locked out can make them long, and the user's own requests would have to wait. */
const URGENT_REQUESTS = 5;

/**
 * Reads the guestbooks of former roots, newest first, until `isEnough` returns true for what is known and the next
 * root. Resolves to false if no relay answers, or if relays don't answer that may have more of a list. The next call
 * then continues.
 */
export const readFormerGuestbooks = (
  pool: Pool,
  community: Community,
  isEnough: (given: GivenRoots, next: HeldRoot) => boolean = () => false,
): Promise<boolean> =>
  runSerialByKey(`former guestbooks of ${community.idHex}`, async () => {
    await formerGuestbooksReady(community.idHex);
    for (const root of unreadFormerRoots(community)) {
      const rumors = await loadGuestbook(community);
      const banned = (await loadFoldedControlState(community.idHex))?.banned;
      if (isEnough(givenRoots(community, rumors, banned), root)) return true;
      if (!(await readFormerGuestbook(pool, community, root, rumors))) return false;
    }
    return true;
  });

const loadGuestbook = async (community: Community): Promise<readonly PlainRumor[]> =>
  fillGuestbookAddresses(community, await loadPlaneRumors(community.idHex, 'guestbook'));

/** Reads from one relay, and from others only if that one lacks a part of the list. */
async function readFormerGuestbook(
  pool: Pool,
  community: Community,
  root: HeldRoot,
  known: readonly PlainRumor[],
): Promise<boolean> {
  const keep = newNamesOnly(community, root, known);
  const hurry = { left: URGENT_REQUESTS };
  const relays = { relay: (url: RelayUrl) => relayInNoHurry(pool.relay(url), community.idHex, hurry) };
  const rows: OpenedRumorRow[] = [];
  let reachedCount = 0;
  let isWhole = false;
  for (const relay of community.relays) {
    const scope = { ...formerGuestbookScope(community, root, relay), keep };
    registerStreamAuthKeys(scope.groups, [relay]);
    await waitForStreamAuth(relay, () => scope.groups);
    let isReached = false;
    // A walk can stop before the end of the guestbook. The next one continues there.
    for (let walk = 0, isCut = true; walk < MAX_WALKS && isCut; walk++) {
      const outcome = (await readPlaneBatch(relays, relay, [scope])).get(scope.scope);
      isCut = outcome?.isTruncated === true;
      isReached = outcome?.isReached === true;
      rows.push(...(outcome?.fresh ?? []));
    }
    const parts = rows.flatMap(({ kind, tags }) => (kind === GUESTBOOK_SNAPSHOT_KIND && parseSnapTag(tags)) || []);
    if (isReached) reachedCount++;
    isWhole = isReached && (root.epoch === 0n ? rows.length > 0 : isWholeList(parts));
    if (isWhole) break;
  }
  if (reachedCount === 0) return false;
  if (!isWhole && reachedCount < community.relays.length && !mayListBeLost(root)) return false;
  await noteReadGuestbook(community.idHex, root);
  announceWireScopes([communityGuestbookScope(community.idHex)]);
  return true;
}

/**
 * Lets all other requests go first, unless screens leave out people until they have been looked up. `hurry`: how many
 * requests may be urgent.
 */
function relayInNoHurry(relay: RelayClient, idHex: CommunityId, hurry: { left: number }): RelayClient {
  const patient = patientRelay(relay, 'bulk');
  return {
    ...patient,
    async queryStrict(filters, options) {
      const waiting = new AbortController();
      const release = subscribeHolds((id) => id === idHex && hurry.left > 0 && waiting.abort());
      const signal = options?.signal ? AbortSignal.any([options.signal, waiting.signal]) : waiting.signal;
      try {
        const canWait = hurry.left === 0 || !isLookupAwaited(idHex);
        if (canWait) return await patient.queryStrict(filters, { ...options, signal });
      } catch (error) {
        if (!waiting.signal.aborted) throw error;
      } finally {
        release();
      }
      hurry.left--;
      return relay.queryStrict(filters, { ...options, turn: undefined });
    },
  };
}

/**
 * Each member list repeats nearly all of the previous one. So for former roots, only those names are stored that no
 * later list by the same founder contains. Lists by other founders don't matter here, because those by banned founders
 * are ignored. The founder's own name is always stored, since it shows when the keys changed.
 */
function newNamesOnly(community: Community, root: HeldRoot, known: readonly PlainRumor[]): PlaneScope['keep'] {
  const { refounder: founder = community.owner } = root;
  const heldRoots = community.heldRoots.filter(({ epoch }) => epoch > root.epoch);
  const { authorityOf } = guestbookAuthorityMap({ ...community, heldRoots });
  const isLater = ({ author, kind, streamPk, tags }: PlainRumor) =>
    kind === GUESTBOOK_SNAPSHOT_KIND &&
    author === founder &&
    authorityOf.get(streamPk!) === founder &&
    parseSnapTag(tags) !== undefined;
  const named = new Set(known.filter(isLater).flatMap(({ content }) => parseSnapshotMembers(content)));
  named.delete(founder);
  return (rows) =>
    rows.flatMap((row) => {
      if (row.kind !== GUESTBOOK_SNAPSHOT_KIND) return row;
      const names = parseSnapshotMembers(row.content).filter((member) => !named.has(member));
      return names.length > 0 ? { ...row, content: JSON.stringify(names) } : [];
    });
}
