import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { Publisher } from '#src/core/publish/publish-event.ts';
import type { ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { isReturnVisit } from '#src/core/sync/return-visit.ts';
import { lazyModule } from '#src/core/waves.ts';
import { refusedBlockLists } from '../mutes/refused-block-lists.ts';
import { editionsOf, queryStoreByAuthor } from './editions.ts';
import { queryAccountRelays, type AccountRelaysAnswer } from './query-account-relays.ts';

/** The account whose lists are accessed, and its relays. */
export interface ListAccess extends Publisher {
  readonly user: SignedInUser;
  readonly relays: readonly RelayUrl[];
}

export interface ListReading extends Omit<AccountRelaysAnswer, 'events'> {
  /** The newest known edition. */
  readonly newest: Rumor | undefined;
  /** All known editions, newest first. */
  readonly editions: readonly Rumor[];
  /** Whether a relay or the device's event store has an edition. */
  readonly isStored: boolean;
  /** The newest block list that older versions have stored on this device, although it is too large for the relays. */
  readonly refused?: Rumor | undefined;
}

const RETURN_MS = 6_000;
/** Earlier editions may contain what another device has overwritten. Long lists would fill the device with them. */
const KEPT_EDITIONS = 10;
const loadOwnLists = lazyModule('following', () => import('./own-lists.ts'));

/** A pool for code that only displays the account's lists: each relay gets a single request for all of them. */
export const shownListsPool = (pool: ReadingPool, pubkey: string): Promise<ReadingPool> =>
  loadOwnLists.ahead().then(
    ({ ownListsPool }) => ownListsPool(pool, pubkey),
    () => pool,
  );

interface ReadListOptions {
  readonly timeoutMs: number;
  readonly signal?: AbortSignal;
  /** An edition that the caller got from elsewhere. */
  readonly known?: Rumor | null | undefined;
  /** The list is only displayed, so earlier answers of the relays may be used. */
  readonly isShown?: boolean;
}

/** Reads one of the account's lists, given by its event kind, from every relay and the device. Never rejects. */
export async function readList(
  { nostr, eventStore, user: { pubkey }, relays }: ListAccess,
  kind: number,
  { timeoutMs, signal, known, isShown }: ReadListOptions,
): Promise<ListReading> {
  const pool = isShown ? await shownListsPool(nostr, pubkey) : nostr;
  // On a return visit the live subscription goes first, and the screen shows stored data meanwhile.
  const patienceMs = isShown && isReturnVisit() ? timeoutMs + RETURN_MS : timeoutMs;
  const stop = AbortSignal.any([AbortSignal.timeout(patienceMs), ...(signal ? [signal] : [])]);
  const [{ events, answered, isComplete }, stored] = await Promise.all([
    queryAccountRelays(pool, relays, [{ kinds: [kind], authors: [pubkey], limit: 1 }], stop),
    queryStoreByAuthor(eventStore, pubkey, [kind], stop),
  ]);
  const refused = isComplete ? await refusedBlockLists(stored.events, events) : [];
  const refusedIds = refused.map(({ id }) => id);
  const found = editionsOf<Rumor>([...events, ...stored.events], pubkey, kind);
  const all = known ? editionsOf([...found, known], pubkey, kind) : found;
  const editions = all.filter(({ id }) => !refusedIds.includes(id));
  const old = stored.events.slice(KEPT_EDITIONS).map(({ id }) => id);
  // If this fails, the next reading tries again.
  if (old.length > 0) eventStore.then((store) => store.remove([{ ids: old }])).catch(() => {});
  return { newest: editions[0], editions, isStored: found.length > 0, refused: refused[0], answered, isComplete };
}
