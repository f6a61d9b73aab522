// An account's settings roots that are known to this device. They decrypt everything that the account syncs, so they
// are sealed.
import type { KvStore } from '#src/core/contracts/store.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { formerSettingsRootsKey, settingsRootKey } from '#src/core/names/kv-prefixes.ts';
import { newerFirst } from '#src/core/relay/newest-editions.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { secretKv } from '#src/core/vault/secret-kv.ts';

/** A root and the event that contained it. */
export interface OpenedRoot {
  readonly root: string;
  readonly eventId: string;
  readonly createdAt: number;
}

export interface KnownRoots {
  /** Older builds may not have recorded the event. */
  readonly current?: Pick<OpenedRoot, 'root'> & Partial<OpenedRoot>;
  /** Former roots, latest first. */
  readonly previous: readonly string[];
}

export const NO_ROOTS: KnownRoots = { previous: [] };
const MAX_PREVIOUS = 4;

const rootsOf = new Map<string, KnownRoots>();

/**
 * Merges newly found roots: the newest becomes the current one, and all others stay readable. There can be several if
 * two devices each created one. Returns the same object when nothing is new.
 */
export function addRoots(known: KnownRoots, opened: readonly OpenedRoot[]): KnownRoots {
  const [newest] = opened.toSorted(newestFirst);
  const current = newest && isNewer(newest, known.current) ? newest : known.current;
  const replaced = known.current && known.current.root !== current?.root ? [known.current.root] : [];
  const unknown = opened
    .toSorted(newestFirst)
    .map(({ root }) => root)
    .filter((root) => !known.previous.includes(root));
  const previous = [...new Set([...replaced, ...unknown, ...known.previous])]
    .filter((root) => root !== current?.root)
    .slice(0, MAX_PREVIOUS);
  const isSame = current === known.current && previous.join() === known.previous.join();
  return isSame ? known : { current, previous };
}

/** Rejects while the device's secret store is locked. */
export async function readKnownRoots(pubkey: string): Promise<KnownRoots> {
  const inMemory = rootsOf.get(pubkey);
  if (inMemory) return inMemory;
  const [current, previous] = await Promise.all([
    secrets().get(settingsRootKey(pubkey)),
    secrets().get(formerSettingsRootsKey(pubkey)),
  ]);
  const roots: KnownRoots = {
    current: isRootRecord(current) ? current : undefined,
    previous: Array.isArray(previous) ? previous.filter(isHex64) : [],
  };
  remember(pubkey, roots);
  return roots;
}

/** If storing fails, the roots are only known until the page is closed. */
export async function keepKnownRoots(pubkey: string, roots: KnownRoots): Promise<void> {
  remember(pubkey, roots);
  // The former roots first: if only half of this succeeds, no root is lost.
  await secrets()
    .set(formerSettingsRootsKey(pubkey), roots.previous)
    .then(() => secrets().set(settingsRootKey(pubkey), roots.current))
    .catch(() => {});
}

const secrets = (): KvStore => secretKv(getLocalDb().kv);

function remember(pubkey: string, roots: KnownRoots): void {
  registerExitReset('settings roots', () => rootsOf.clear());
  rootsOf.set(pubkey, roots);
}

const newestFirst = (a: OpenedRoot, b: OpenedRoot): number => newerFirst(asEdition(a), asEdition(b));
const asEdition = ({ eventId, createdAt }: OpenedRoot) => ({ id: eventId, created_at: createdAt });

const isNewer = (opened: OpenedRoot, { root, eventId, createdAt }: Partial<OpenedRoot> = {}): boolean =>
  root === undefined ||
  eventId === undefined ||
  createdAt === undefined ||
  newestFirst(opened, { root, eventId, createdAt }) < 0;

const isRootRecord = (value: unknown): value is NonNullable<KnownRoots['current']> =>
  typeof value === 'object' && value !== null && 'root' in value && isHex64(value.root);
