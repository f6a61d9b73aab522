import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { Publisher } from '#src/core/publish/publish-event.ts';
import type { ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { isReturnVisit } from '#src/core/sync/return-visit.ts';
import { lazyModule } from '#src/core/waves.ts';
import { editionsOf, queryStoreByAuthor } from './editions.ts';
import { queryAccountRelays, type AccountRelaysAnswer } from './query-account-relays.ts';

/** The account whose lists these are, and where it keeps them. */
export interface ListAccess extends Publisher {
  readonly user: SignedInUser;
  readonly relays: readonly RelayUrl[];
}

export interface ListReading extends Omit<AccountRelaysAnswer, 'events'> {
  /** The newest edition that anybody knows. */
  readonly newest: Rumor | undefined;
  /** All that anybody knows, the newest first. */
  readonly editions: readonly Rumor[];
  /** A relay or the device's event store has an edition. */
  readonly isStored: boolean;
}

const RETURN_MS = 6_000;
const loadOwnLists = lazyModule('following', () => import('./own-lists.ts'));

/** For whoever only shows lists of the account: each relay is asked once for all of them. */
export const shownListsPool = (pool: ReadingPool, pubkey: string): Promise<ReadingPool> =>
  loadOwnLists.ahead().then(
    ({ ownListsPool }) => ownListsPool(pool, pubkey),
    () => pool,
  );

interface ReadListOptions {
  readonly timeoutMs: number;
  readonly signal?: AbortSignal;
  /** An edition that the caller has from elsewhere. */
  readonly known?: Rumor | null | undefined;
  /** It is only shown: what is known of the relays will do. */
  readonly isShown?: boolean;
}

/** Asks every relay and the device for one of the account's lists, named by its event kind. It never fails. */
export async function readList(
  { nostr, eventStore, user: { pubkey }, relays }: ListAccess,
  kind: number,
  { timeoutMs, signal, known, isShown }: ReadListOptions,
): Promise<ListReading> {
  const pool = isShown ? await shownListsPool(nostr, pubkey) : nostr;
  // The relays are asked for the live subscription first. What the device has is on the screen meanwhile.
  const patienceMs = isShown && isReturnVisit() ? timeoutMs + RETURN_MS : timeoutMs;
  const stop = AbortSignal.any([AbortSignal.timeout(patienceMs), ...(signal ? [signal] : [])]);
  const [{ events, answered, isComplete }, stored] = await Promise.all([
    queryAccountRelays(pool, relays, [{ kinds: [kind], authors: [pubkey], limit: 1 }], stop),
    queryStoreByAuthor(eventStore, pubkey, [kind], stop),
  ]);
  const found = editionsOf<Rumor>([...events, ...stored.events], pubkey, kind);
  const editions = known ? editionsOf([...found, known], pubkey, kind) : found;
  return { newest: editions[0], editions, isStored: found.length > 0, answered, isComplete };
}
