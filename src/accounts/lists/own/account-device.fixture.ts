// For tests of account lists: a device whose account has two relays.
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { vi } from 'vitest';
import { WebSocket } from 'ws';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import { deviceSeconds } from '#src/core/clock.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { CachingQueryLayer } from '#src/core/relay/caching-query-layer.ts';
import { isRelayCoolingDown, noteRelayClosed } from '#src/core/relay/relay-cooldown.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { clearFoldCache } from '#src/core/store/fold-cache.ts';
import { wipeLocalDatabases } from '#src/core/store/local-db.ts';
import { type RelayScript, startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import { pickNewestReplaceable } from './editions.ts';
import type { ListAccess } from './read-list.ts';
import type { ListCache } from './use-own-list.ts';

const secretKey = generateSecretKey();
export const pubkey = getPublicKey(secretKey) as Pubkey;
export const user: SignedInUser = { method: 'nsec', pubkey, signer: new SecretKeySigner(secretKey) };

export interface AccountNetwork {
  readonly relays: readonly [TestRelay, TestRelay];
  /** Opens a device that knows the account's relays, or only `only`, and has no other data. */
  readonly openDevice: (only?: TestRelay) => Promise<ListAccess>;
  readonly close: () => Promise<void>;
}

export async function startAccountNetwork(): Promise<AccountNetwork> {
  // Shortens the time-outs.
  const timeout = AbortSignal.timeout.bind(AbortSignal);
  const deadlines = vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => timeout(ms / 20));
  const relays = [await startTestRelay(), await startTestRelay()] as const;
  const homes = relays.map(({ url }) => url);
  const pools: RoutedRelayPool[] = [];
  return {
    relays,
    openDevice: async (only) => {
      const urls = only ? [only.url] : homes;
      await runExitResets();
      clearFoldCache();
      await wipeLocalDatabases();
      const relaySets = {
        poolReadRelays: urls,
        preferredReadRelays: urls,
        poolWriteRelays: urls,
        poolSearchRelays: urls,
      };
      const pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
      pools.push(pool);
      const eventStore = getEventStore();
      if (!only) await (await eventStore).event(relayListOf(...relays)).catch(() => {}); // Some tests have no database.
      return { nostr: new CachingQueryLayer(pool, eventStore), eventStore, user, relays: urls };
    },
    close: async () => {
      await Promise.all(pools.map((pool) => pool.close()));
      await Promise.all(relays.map((relay) => relay.close()));
      deadlines.mockRestore();
    },
  };
}

/** Simulates some minutes without a connection to the relay. */
export function loseRelay({ url }: TestRelay): void {
  while (!isRelayCoolingDown(url)) noteRelayClosed(url);
}

export const YEAR_MS = 31_536_000_000;
/** For relays that refuse events with a future date. */
export const REFUSES_FUTURE: RelayScript = {
  refuseEvents: ({ created_at }) => (created_at > deviceSeconds() + 900 ? 'invalid: created_at too late' : undefined),
};

export const edition = (fields: Partial<EventTemplate>): NostrEvent =>
  signWithSecretKey({ kind: 1, created_at: 1_000, tags: [], content: '', ...fields }, secretKey, pubkey);

export const relayListOf = (...relays: readonly TestRelay[]): NostrEvent =>
  edition({ kind: 10_002, tags: relays.map(({ url }) => ['r', url]) });

/** Encrypts tags as another app of the account would. */
export const seal = (value: unknown): Promise<string> => user.signer.nip44!.encrypt(pubkey, JSON.stringify(value));
export const unseal = async (event: NostrEvent | undefined): Promise<unknown> =>
  event?.content ? JSON.parse(await user.signer.nip44!.decrypt(pubkey, event.content)) : undefined;

/** The newest edition on any of these relays. */
export const newestOn = (relays: readonly TestRelay[], kind: number): NostrEvent | undefined =>
  pickNewestReplaceable(
    relays.flatMap(({ events }) => events),
    pubkey,
    kind,
  );

/** The tags without those that every edition has. */
export const ownTags = (event: NostrEvent | undefined): string[][] =>
  (event?.tags ?? []).filter(([name]) => !['client', 'published_at', 'changes'].includes(name!));

export function memoryCache<Data>(): ListCache<Data> {
  let cached: Data | undefined;
  return { get: () => cached, set: (data) => void (cached = data) };
}
