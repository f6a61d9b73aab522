// What was taken for spam once stays folded away. The screening sees only the rows at hand, and a flood that has been
// read in part looks harmless.
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId, CommunityId, EventId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { QUARANTINE_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { Listeners } from '#src/core/listeners.ts';
import { getSpamPolicy, subscribeSpamPolicy } from './chosen-spam-policy.ts';

/** The time of each message, by its id. */
type Quarantine = Readonly<Record<string, number>>;
export type QuarantinedMessage = readonly [rumorId: EventId, ms: number];

const MAX_AGE_MS = 2_592_000_000;
const MAX_MESSAGES = 1000;
const WRITE_DELAY_MS = 2_000;
const NONE: ReadonlySet<string> = new Set();

const stored = new KvPrefixMap<Quarantine>({ prefix: QUARANTINE_PREFIX });
/** Found since the last write, by channel. */
const queued = new Map<string, Map<EventId, number>>();
const idSets = new WeakMap<Quarantine, ReadonlySet<string>>();
const changes = new Listeners();
let isWatching = false;
let revision = 0;
let timer: ReturnType<typeof setTimeout> | undefined;

const keyOf = (communityIdHex: CommunityId, channelIdHex: ChannelId): string => `${communityIdHex}:${channelIdHex}`;

/** The same set while nothing in it changes. Empty for people who want to see more than the screening lets through. */
export function storedQuarantine(communityIdHex: CommunityId, channelIdHex: ChannelId): ReadonlySet<string> {
  const { exemptBridged, sensitivity } = getSpamPolicy();
  const quarantine = stored.get(keyOf(communityIdHex, channelIdHex));
  if (!quarantine || exemptBridged || sensitivity === 'relaxed') return NONE;
  const ids = idSets.get(quarantine) ?? new Set(Object.keys(quarantine));
  idSets.set(quarantine, ids);
  return ids;
}

/** A strict screening is too eager to be remembered. */
export function recordQuarantine(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  messages: Iterable<QuarantinedMessage>,
): void {
  if (getSpamPolicy().sensitivity === 'strict') return;
  const key = keyOf(communityIdHex, channelIdHex);
  const known = stored.get(key);
  const added = [...messages].filter(([rumorId]) => known?.[rumorId] === undefined);
  if (added.length === 0) return;
  queued.set(key, new Map([...(queued.get(key) ?? []), ...added]));
  timer ??= setTimeout(() => void write(), WRITE_DELAY_MS);
}

/** Also has the stored ones read. */
export function subscribeQuarantine(listener: () => void): Release {
  if (!isWatching) {
    isWatching = true;
    registerExitReset('spam quarantine', resetQuarantine);
    stored.subscribe(changed);
    subscribeSpamPolicy(changed);
  }
  void stored.ready();
  return changes.subscribe(listener);
}

/** Grows with every change. */
export const quarantineRevision = (): number => revision;

/** The quarantine with what was found; nothing when that changes nothing. */
export function addToQuarantine(
  quarantine: Quarantine = {},
  found: Iterable<QuarantinedMessage>,
  now: number,
): Quarantine | undefined {
  const all = new Map<string, number>([...Object.entries(quarantine), ...found]);
  const kept = [...all]
    .filter(([, ms]) => now - ms <= MAX_AGE_MS)
    .toSorted(([, a], [, b]) => b - a)
    .slice(0, MAX_MESSAGES);
  const isSame = kept.length === Object.keys(quarantine).length && kept.every(([id]) => quarantine[id] !== undefined);
  return isSame ? undefined : Object.fromEntries(kept);
}

function changed(): void {
  revision++;
  changes.notify();
}

function resetQuarantine(): void {
  clearTimeout(timer);
  timer = undefined;
  queued.clear();
}

async function write(): Promise<void> {
  await stored.ready();
  timer = undefined;
  const found = [...queued];
  queued.clear();
  for (const [key, messages] of found) {
    const now = nowMs();
    const add = (known: Quarantine | undefined) => {
      const next = addToQuarantine(known, messages, now) ?? known;
      return next && Object.keys(next).length > 0 ? next : undefined;
    };
    if (add(stored.get(key)) !== stored.get(key)) void stored.update(key, add);
  }
}
