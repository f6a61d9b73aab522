// Reads the tickets of the repositories that channels follow. Each relay is read from the beginning once, and after
// that only for new events.
import { nowSeconds } from '../../clock.ts';
import type { Rumor } from '../../contracts/events.ts';
import type { RelayUrl } from '../../contracts/ids.ts';
import type { RelayPool } from '../../contracts/relay.ts';
import type { EventStore } from '../../contracts/store.ts';
import { GIT_COMMENT_KIND, GIT_ROOT_KINDS } from '../../nostr/git-kinds.ts';
import { findAttachedRepository, type GitWorkItem, parseGitWorkItem } from '../../nostr/git-tickets.ts';
import type { RepositoryAddress } from '../../nostr/repository-address.ts';
import { bootCovered, bootRecordAfterRound, readBootRecord, updateBootRecord, withoutAhead } from '../boot-record.ts';
import type { BootRecord } from '../types.ts';
import { storeBootRecord, wireBootRecords, wireCursorsReady } from '../wire-cursors.ts';
import {
  answerFilters,
  inRequests,
  readAnnouncements,
  readAnswers,
  readTickets,
  type TicketReader,
} from './read-tickets.ts';

/** A repository that is currently attached to a channel. */
export interface WireRepository {
  readonly address: RepositoryAddress;
  /** The relays with its activity. */
  readonly relays: readonly RelayUrl[];
}

export interface FollowedTickets {
  /** Newest first. */
  readonly roots: readonly GitWorkItem[];
  /** The authors of the tickets and of their comments. */
  readonly authors: readonly string[];
}

/** Relays accept few filters per request. Comments on older tickets are read when a ticket is opened. */
const MAX_FOLLOWED = 400;
const MAX_AUTHORS = 500;
const MAX_STORED = 5_000;
/** Events may reach a relay some minutes after their timestamp. */
const OVERLAP_SECS = 600;

interface Reading {
  /** The relays are named by strangers, so they are queried as a guest. */
  readonly pool: Pick<RelayPool, 'asGuest'>;
  readonly store: EventStore;
  readonly repositories: readonly WireRepository[];
  readonly signal: AbortSignal;
}

/** If a relay doesn't answer, its events are read the next time. */
export async function readTicketRoots(reading: Reading): Promise<FollowedTickets> {
  const { pool, repositories, signal, store } = reading;
  await wireCursorsReady();
  const relays = [...new Set(repositories.flatMap((repository) => repository.relays))];
  type Read = (
    reader: TicketReader,
    url: RelayUrl,
    byCoordinate: ReadonlyMap<string, RepositoryAddress>,
  ) => Promise<void>;
  const atEachRelay = async (read: Read) => {
    await Promise.allSettled(
      relays.map(async (url) => {
        const here = repositories.filter((repository) => repository.relays.includes(url));
        const addresses = new Map(here.map(({ address }) => [address.coordinate, address]));
        await read({ relay: pool.asGuest.relay(url), store, signal }, url, addresses);
      }),
    );
    signal.throwIfAborted();
  };
  await atEachRelay(readRoots);
  const roots = await storedRoots(reading);
  await atEachRelay((reader, url, byCoordinate) => readNewThreads(reader, url, byCoordinate, roots));
  const comments = await store.query([
    { kinds: [GIT_COMMENT_KIND], '#E': roots.map(({ id }) => id), limit: MAX_STORED },
  ]);
  const authors = new Set([...roots.map(({ event }) => event), ...comments].map(({ pubkey }: Rumor) => pubkey));
  return { roots, authors: [...authors].slice(0, MAX_AUTHORS).toSorted() };
}

async function storedRoots({ repositories, store }: Reading): Promise<readonly GitWorkItem[]> {
  const attached = new Set(repositories.map(({ address }) => address.coordinate));
  const events = await store.query([{ kinds: GIT_ROOT_KINDS, '#a': [...attached], limit: MAX_STORED }]);
  const roots = events.flatMap((event) => parseGitWorkItem(event) ?? []);
  return roots.filter((root) => findAttachedRepository(root, attached)).slice(0, MAX_FOLLOWED);
}

async function readRoots(
  reader: TicketReader,
  url: RelayUrl,
  repositories: ReadonlyMap<string, RepositoryAddress>,
): Promise<void> {
  const coordinates = [...repositories.keys()];
  const startSecs = nowSeconds();
  const times = readBootRecord(recordOf(url));
  const [read, unread]: [string[], string[]] = [[], []];
  for (const coordinate of coordinates) (times.has(rootsKey(coordinate)) ? read : unread).push(coordinate);
  await readAnnouncements(reader, [...repositories.values()]);
  if (unread.length > 0) await readTickets(reader, unread);
  const sinceSecs = Math.min(...read.map((coordinate) => times.get(rootsKey(coordinate)) ?? 0)) - OVERLAP_SECS;
  if (read.length > 0) await readTickets(reader, read, sinceSecs);
  noteRead(url, (record) => updateBootRecord(record, coordinates.map(rootsKey), startSecs, nowSeconds()));
}

/** Reads the threads of tickets that the relay hasn't sent yet. The live subscription continues from there. */
async function readNewThreads(
  reader: TicketReader,
  url: RelayUrl,
  attached: ReadonlyMap<string, RepositoryAddress>,
  roots: readonly GitWorkItem[],
): Promise<void> {
  const times = readBootRecord(recordOf(url));
  const entries = roots.flatMap((root) => {
    const repository = bootCovered(times, root.id) ? undefined : findAttachedRepository(root, attached);
    return repository ? [[root.id, repository.coordinate] as const] : [];
  });
  for (const some of inRequests(entries)) {
    const startSecs = nowSeconds();
    await readAnswers(reader, new Map(some));
    const filters = answerFilters(some.map(([id]) => id));
    noteRead(url, (before) => bootRecordAfterRound(before, filters, startSecs, nowSeconds()));
  }
}

const rootsKey = (coordinate: string): string => `r:${coordinate}`;

const recordOf = (url: RelayUrl): BootRecord | undefined => withoutAhead(wireBootRecords.get(url), nowSeconds());

function noteRead(url: RelayUrl, change: (record: BootRecord | undefined) => BootRecord | undefined): void {
  const next = change(recordOf(url));
  if (next) storeBootRecord(url, next);
}
