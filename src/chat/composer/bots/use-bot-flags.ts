// Finds out which members of a room are bots, and which commands they offer.
import { useQuery } from '@tanstack/react-query';
import { useContext } from 'react';
import { deviceMs, sleep, steadyMs } from '#src/core/clock.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayClient } from '#src/core/contracts/relay.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { parseAuthorEvent } from '#src/core/profiles/author-profile.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { patientRelay } from '#src/core/relay/patient-relay.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { crowdOf } from '../crowd-of.ts';
import { BOT_COMMANDS_KIND, parseBotCommandList, type BotCommandEntry } from './command-list.ts';

/** Key for which of these people are bots, according to these relays. */
const botFlagsKey = (crowd: string, relays: readonly string[]) => ['bot-flags', crowd, relays.join(',')] as const;
/** Key for the commands of these bots. */
const botManifestsKey = (bots: readonly string[], relays: readonly string[]) =>
  ['bot-manifests', bots.join(','), relays.join(',')] as const;

const BOT_FLAG_TTL_MS = 300_000;
const FLAGS_GC_MS = 1_800_000;
const MANIFESTS_GC_MS = 3_600_000;
/** Relays return a few hundred events at a time. */
const AUTHOR_QUERY_BATCH = 250;
/**
 * How long to pause after each batch, as a multiple of the time that it took. Otherwise, messages of a channel that the
 * user opens would wait behind the profiles of thousands of members.
 */
const REST_SHARE = 4;

interface BotFlag {
  readonly checkedMs: number;
  readonly isBot: boolean;
  readonly name: string | undefined;
}

/** What is known about each person, in all rooms. */
const botFlags = new Map<string, BotFlag>();
/** Checks run one after the other, so that two composers with the same people cause a single request. */
let lastCheck: Promise<unknown> = Promise.resolve();

export interface RoomBots {
  readonly entries: readonly BotCommandEntry[];
  /** Includes bots without commands. */
  readonly bots: readonly string[];
  /** The names of everybody who has one. */
  readonly names: ReadonlyMap<string, string>;
  readonly isLoading: boolean;
}

const NOBODY: readonly string[] = [];
const NO_ENTRIES: readonly BotCommandEntry[] = [];
const NO_NAMES: ReadonlyMap<string, string> = new Map();

export function useBotFlags(pubkeys = NOBODY, roomRelays = NOBODY): RoomBots {
  const { mutedPubkeys } = useContext(MuteListContext);
  const appRelays = useSetting('appRelays');
  const relays = normalizeRelayList([...roomRelays, ...appRelays]).toSorted();
  // Composers render with each key press. React's compiler only caches the list of relays if it is passed to other
  // hooks.
  const flags = usePeopleFlags(pubkeys, relays);
  const bots = flags.data?.bots ?? NOBODY;
  const manifests = useManifests(bots, relays);
  return {
    entries: manifests.data?.filter(({ bot }) => !mutedPubkeys.has(bot)) ?? NO_ENTRIES,
    bots,
    names: flags.data?.names ?? NO_NAMES,
    isLoading: flags.isLoading || manifests.isLoading,
  };
}

function usePeopleFlags(people: readonly string[], relays: readonly RelayUrl[]) {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  return useQuery({
    queryKey: botFlagsKey(crowdOf(people), relays),
    queryFn: ({ signal }) => {
      const check = lastCheck.then(async () =>
        // A low-priority request: a community can have thousands of members, and nearly all of them are people.
        checkFlags(people, { source: patientRelay(nostr.group(relays), 'bulk'), store: await eventStore, signal }),
      );
      lastCheck = check.catch(() => {});
      return check;
    },
    enabled: people.length > 0,
    staleTime: BOT_FLAG_TTL_MS,
    gcTime: FLAGS_GC_MS,
    refetchOnWindowFocus: false,
    retry: 1,
    networkMode: 'always',
  });
}

function useManifests(bots: readonly string[], relays: readonly RelayUrl[]) {
  const { nostr } = useNostr();
  return useQuery({
    queryKey: botManifestsKey(bots, relays),
    queryFn: ({ signal }) => loadManifests(patientRelay(nostr.group(relays)), bots, signal),
    enabled: bots.length > 0,
    staleTime: BOT_FLAG_TTL_MS,
    gcTime: MANIFESTS_GC_MS,
    refetchOnWindowFocus: false,
    retry: 1,
    networkMode: 'always',
  });
}

interface FlagSources {
  readonly source: Pick<RelayClient, 'query'>;
  readonly store: Pick<EventStore, 'query'>;
  readonly signal: AbortSignal;
}

export async function checkFlags(pubkeys: readonly string[], { signal, source, store }: FlagSources) {
  const checkedMs = deviceMs();
  const isStale = (pubkey: string) => checkedMs - (botFlags.get(pubkey)?.checkedMs ?? -Infinity) >= BOT_FLAG_TTL_MS;
  const note = (pubkey: string, event?: Rumor) => {
    const metadata = event && parseAuthorEvent(event).metadata;
    const name = metadata?.name || metadata?.display_name;
    botFlags.set(pubkey, { checkedMs, isBot: metadata?.bot === true, name });
  };
  const stale = pubkeys.filter(isStale);
  if (stale.length > 0) {
    const stored = newestPerAuthor(await store.query([{ kinds: [0], authors: stale }], { signal }));
    await mapInSlices([...stored], ([pubkey, event]) => note(pubkey, event));
    const missing = stale.filter((pubkey) => !stored.has(pubkey));
    await queryAuthorsInBatches(source, 0, missing, signal, (authors, events) => {
      const found = newestPerAuthor(events);
      for (const pubkey of authors) note(pubkey, found.get(pubkey));
    });
  }
  const bots: string[] = [];
  const names = new Map<string, string>();
  for (const pubkey of pubkeys) {
    const { isBot, name } = botFlags.get(pubkey) ?? {};
    if (isBot) bots.push(pubkey);
    if (name) names.set(pubkey, name);
  }
  return { bots, names };
}

export async function loadManifests(
  source: Pick<RelayClient, 'query'>,
  bots: readonly string[],
  signal: AbortSignal,
): Promise<BotCommandEntry[]> {
  const events: Rumor[] = [];
  await queryAuthorsInBatches(source, BOT_COMMANDS_KIND, bots, signal, (_, found) => events.push(...found));
  return [...newestPerAuthor(events)].flatMap(([bot, { content }]) =>
    (parseBotCommandList(content) ?? []).map((command) => ({ bot, command })),
  );
}

async function queryAuthorsInBatches(
  source: Pick<RelayClient, 'query'>,
  kind: number,
  authors: readonly string[],
  signal: AbortSignal,
  onBatch: (authors: readonly string[], events: readonly Rumor[]) => void,
): Promise<void> {
  for (let start = 0; start < authors.length; start += AUTHOR_QUERY_BATCH) {
    const batch = authors.slice(start, start + AUTHOR_QUERY_BATCH);
    const startMs = steadyMs();
    const events = await source.query([{ kinds: [kind], authors: batch }], { signal });
    // An aborted request says nothing about the people.
    signal.throwIfAborted();
    onBatch(
      batch,
      events.filter((event) => event.kind === kind && batch.includes(event.pubkey)),
    );
    if (start + AUTHOR_QUERY_BATCH < authors.length) await sleep(REST_SHARE * (steadyMs() - startMs), signal);
  }
}

/** Of two events with the same timestamp, the first is kept. */
function newestPerAuthor(events: readonly Rumor[]): Map<string, Rumor> {
  const newest = new Map<string, Rumor>();
  for (const event of events) {
    if (event.created_at > (newest.get(event.pubkey)?.created_at ?? -1)) newest.set(event.pubkey, event);
  }
  return newest;
}
