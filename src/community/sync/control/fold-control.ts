// Folds a community's state from the stored control entries, for code outside of components. Components use
// `useControlState`.
import { nowMs } from '#src/core/clock.ts';
import type { CommunityId, EventId } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { readFoldedCached } from '#src/core/store/fold-cache.ts';
import { currentControlStreamKey } from '#src/community/protocol/editions/control-stream-keys.ts';
import type { Community, ControlEdition, ControlState, PlainRumor } from '#src/community/protocol/types.ts';
import { controlSnapshotIds } from '../store/control-snapshot-marks.ts';
import { expectedControl } from '../store/expected-control.ts';
import { loadPlaneRumors } from '../store/plane-rumors.ts';
import {
  controlFloorsFor,
  controlHintsOf,
  controlHintsReady,
  controlMemoryVisit,
  rememberFold,
} from './control-memory.ts';
import { joinControlRumors } from './control-rumors.ts';
import { foldInWorker } from './folding/control-folder.ts';
import type { ControlFold } from './folding/types.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { lazyModule } from '#src/core/waves.ts';
import { watchStoredPlanes } from './watch-stored-planes.ts';

/** Entries are only incomplete after they have been read, so this is usually loaded by then. */
const loadFloors = lazyModule('following', () => import('./planes/plane-floors.ts'));

/** `snapshotIds`: the rumors at the current control address, if the community has changed its root. */
const foldControlRumors = (
  community: Community,
  rumors: readonly PlainRumor[],
  snapshotIds?: ReadonlySet<EventId>,
): Promise<ControlState> => fold(community, rumors, snapshotIds, () => {});

/** Also stores the result as the basis for the next fold. */
export const foldAndRemember = (
  community: Community,
  rumors: readonly PlainRumor[],
  snapshotIds?: ReadonlySet<EventId>,
): Promise<ControlState> =>
  fold(community, rumors, snapshotIds, ({ editionCount, hints, state }) => {
    rememberFold(community.idHex, controlFloorsFor(community), state.heads, hints);
    if (state.incomplete.size > 0) void readWhole(community).catch(() => {}); // The next fold tries again.
    const { banned, channels, heads, metadata } = state;
    const counts = `channels=${channels.size} banned=${banned.size} heads=${heads.size}`;
    const name = `name=${metadata?.name ?? '∅'} icon=${metadata?.['icon'] ? 'yes' : 'no'}`;
    const opened = `${rumors.length} opened → ${editionCount} edition(s)`;
    syncLog('fold', `${community.idHex.slice(0, 8)}: ${opened}; ${name} ${counts}`);
  });

async function readWhole(community: Community): Promise<void> {
  const { forgetControlFloors } = await loadFloors();
  await forgetControlFloors(community);
}

/** Folds run one after another, because each may depend on the previous one. */
function fold(
  community: Community,
  rumors: readonly PlainRumor[],
  snapshotIds: ReadonlySet<EventId> | undefined,
  remember: (fold: ControlFold) => void,
): Promise<ControlState> {
  const { id: communityId, idHex, owner, privateChannels: heldChannels, rootEpoch } = community;
  const visit = controlMemoryVisit();
  return runSerialByKey(`fold ${idHex}`, async () => {
    const result = await foldInWorker(idHex, {
      communityId,
      owner,
      rumors,
      floors: controlFloorsFor(community),
      admittedIds: rootEpoch > 0n ? snapshotIds : undefined,
      hints: controlHintsOf(idHex),
      heldChannels,
      nowMs: nowMs(),
    });
    // Don't store results after the account has logged out.
    if (visit === controlMemoryVisit()) remember(result);
    return result.state;
  });
}

/**
 * The latest state that this device can compute. Call this before every change of a community. `planned`: entries that
 * aren't published yet, to find out what they would change.
 */
export async function foldControlFromStore(
  community: Community,
  planned: readonly PlainRumor[] = [],
): Promise<ControlState> {
  const { rumors, snapshotIds } = await loadStoredControl(community);
  const present = snapshotIds && new Set([...snapshotIds, ...planned.map(({ rumorId }) => rumorId)]);
  return foldControlRumors(community, [...rumors, ...planned], present);
}

/**
 * Like `foldControlFromStore`, but resolves to `undefined` while entries carried over to the current root are missing.
 * `late`: additional entries that are treated as if they had been carried over.
 */
export async function foldKnownControl(
  community: Community,
  late: readonly ControlEdition[] = [],
): Promise<ControlState | undefined> {
  const { rumors, snapshotIds } = await loadStoredControl(community);
  if (community.rootEpoch > 0n && !hasCarriedOver(rumors, snapshotIds)) return undefined;
  const present = snapshotIds && new Set([...snapshotIds, ...late.map(({ opened }) => opened.rumorId)]);
  return foldControlRumors(community, rumors, present);
}

/**
 * Whether any of the rumors was carried over to the current root. Their ids can be known before they are, and without
 * them the changes of people who were locked out would count.
 */
export const hasCarriedOver = (rumors: readonly PlainRumor[], snapshotIds: ReadonlySet<EventId> | undefined): boolean =>
  snapshotIds !== undefined && rumors.some(({ rumorId }) => snapshotIds.has(rumorId));

/** The state last shown on a screen; `undefined` if there is none or its format is outdated. */
export async function loadFoldedControlState(idHex: CommunityId): Promise<ControlState | undefined> {
  const value = await readFoldedCached<unknown>(foldStateKey(idHex));
  return isFoldedControlState(value) ? value : undefined;
}

export function isFoldedControlState(value: unknown): value is ControlState {
  if (typeof value !== 'object' || value === null) return false;
  const { channels, heads, pinLists, signals } = value as Partial<ControlState>;
  if (![channels, heads, pinLists, signals].every((part) => part instanceof Map)) return false;
  // Older builds stored versions as numbers.
  if ([...(heads?.values() ?? [])].some(({ version }) => typeof version !== 'bigint')) return false;
  return [...(channels?.values() ?? [])].every(({ metadata }) => typeof metadata === 'object' && metadata !== null);
}

export async function loadStoredControl(community: Community) {
  const { idHex, rootEpoch } = community;
  watchStoredPlanes(idHex);
  // Looked up first, because they may be stored while the store is being read.
  const expected = expectedControl.get(idHex);
  const [stored, snapshotIds] = await Promise.all([
    loadPlaneRumors(idHex, 'control', { isNewest: true }),
    rootEpoch > 0n ? controlSnapshotIds(idHex, currentControlStreamKey(community).pk) : undefined,
    controlHintsReady(),
  ]);
  return { rumors: expected ? joinControlRumors(stored, expected) : stored, snapshotIds };
}
