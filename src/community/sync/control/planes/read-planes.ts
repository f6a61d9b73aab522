// Asks all relays of a community for its control entries, its guestbook or the data that its members share.
import { sleep } from '#src/core/clock.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { appDataStreamInputs } from '#src/community/protocol/app-data/app-data-streams.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { isPresentListWhole } from '#src/community/protocol/guestbook/given-roots.ts';
import type { Community, OpenedRumorRow } from '#src/community/protocol/types.ts';
import { fillGuestbookAddresses } from '../../store/guestbook-addresses.ts';
import { deriveStreamKeys } from '../../keys/derive-stream-keys.ts';
import { loadPlaneRumors } from '../../store/plane-rumors.ts';
import { isCurrentRoot, watchForReplacement } from '../../wire/check-keys.ts';
import { deferredFoldOf, subscribeDeferredFolds } from '../deferred-folds.ts';
import { isGuestbookRead, noteReadGuestbook } from './former-guestbooks.ts';
import { mergeByRumorId } from './merge-by-rumor-id.ts';
import {
  appDataPlaneScopes,
  controlPlaneScope,
  controlScopeNames,
  guestbookPlaneScope,
  type PlaneCallbacks,
  type PlaneScope,
} from './plane-scope.ts';
import { isControlHidden, isControlMissing } from './plane-status.ts';
import { readPlaneScopes } from './read-plane-scopes.ts';

type Pool = Pick<RelayPool, 'relay'>;

const CONTROL_FIRST_MS = 5_000;

/** Resolves to the rows that are new to this device. Each callback is called once per relay. */
export function readControlPlane(
  pool: Pool,
  community: Community,
  { exhaustive, ...callbacks }: PlaneCallbacks & { readonly exhaustive?: boolean } = {},
): Promise<OpenedRumorRow[]> {
  const isOver = watchForReplacement(community);
  return readFromAll(pool, community, (relay) => ({
    ...controlPlaneScope(community, relay),
    ...callbacks,
    isOver,
    ...(exhaustive && { exhaustive }),
  }));
}

/** For when a relay is back: reads the control entries immediately if no other relay shows them. */
export async function readMissingControl(pool: Pool, community: Community): Promise<void> {
  const isMissing = controlScopeNames(community).some(isControlMissing) || isControlHidden(community);
  if (isMissing) await readControlPlane(pool, community);
}

/**
 * `onWalked`: called if every relay that answered was read to the end. Unless a user is waiting, entries only count once
 * it is known that there are no new keys: people who were locked out can still join under the old ones.
 */
export async function readGuestbookPlane(
  pool: Pool,
  community: Community,
  { onWalked, ...options }: Pick<PlaneCallbacks, 'maxAgeMs' | 'onFresh'> & { readonly onWalked?: () => void } = {},
): Promise<OpenedRumorRow[]> {
  const isPatient = options.maxAgeMs !== undefined;
  if (isPatient) await controlStateShown(community);
  let walked = 0;
  let unfinished = 0;
  const fresh = await readFromAll(pool, community, (relay) => ({
    ...guestbookPlaneScope(community, relay),
    ...options,
    ...(isPatient && { areKeysCurrent: () => isCurrentRoot(pool, community) }),
    onReached: () => {
      walked++;
    },
    onTruncated: () => {
      unfinished++;
    },
  }));
  if (walked > 0 && unfinished === 0) {
    onWalked?.();
    await notePresentGuestbook(community);
  }
  return fresh;
}

/**
 * On a first visit, nothing can be rendered without the control entries, and a large guestbook would delay them. So it
 * waits until they are folded, but not for long.
 */
async function controlStateShown({ idHex }: Community): Promise<void> {
  const key = foldStateKey(idHex);
  if ((await loadPlaneRumors(idHex, 'control', { limit: 1 })).length > 0) return;
  const end = new AbortController();
  const release = subscribeDeferredFolds(() => {
    if (deferredFoldOf(key) !== undefined) end.abort();
  });
  await sleep(CONTROL_FIRST_MS, end.signal);
  release();
}

/**
 * Records that the current guestbook needn't be read again when its root is replaced. Only once its member list is
 * complete, because the founder writes that some time after handing out the keys.
 */
async function notePresentGuestbook(community: Community): Promise<void> {
  const root = { epoch: community.rootEpoch, key: community.root };
  if (isGuestbookRead(community.idHex, root)) return;
  const rumors = await fillGuestbookAddresses(community, await loadPlaneRumors(community.idHex, 'guestbook'));
  if (isPresentListWhole(community, rumors)) await noteReadGuestbook(community.idHex, root);
}

/** Resolves to the number of relays that weren't read to the end. New entries are in the device's store. */
export async function readAppDataPlane(
  pool: Pool,
  community: Community,
  options: Pick<PlaneCallbacks, 'maxAgeMs'>,
): Promise<number> {
  await deriveStreamKeys(appDataStreamInputs(community));
  const unread = await Promise.all(
    community.relays.map(async (relay) => {
      // One after another: if a relay has a limit for all filters together, one scope could displace the other.
      for (const scope of appDataPlaneScopes(community, relay)) {
        let isReached = false;
        const onReached = () => {
          isReached = true;
        };
        await readPlaneScopes(pool, relay, [{ ...scope, ...options, onReached }]);
        if (!isReached) return true;
      }
      return false;
    }),
  );
  return unread.filter(Boolean).length;
}

async function readFromAll(
  pool: Pool,
  { relays }: Community,
  scopeOf: (relay: RelayUrl) => PlaneScope,
): Promise<OpenedRumorRow[]> {
  const answers = await Promise.all(relays.map((relay) => readPlaneScopes(pool, relay, [scopeOf(relay)])));
  return mergeByRumorId(...answers.flatMap((answer) => [...answer.values()]));
}
