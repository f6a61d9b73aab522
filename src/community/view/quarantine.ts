// Stores which messages were recognised as spam in whole channels, for lists that show only a few messages of each. A
// flood can't be recognised by a small part of it.
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId, CommunityId, EventId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { QUARANTINE_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { DEFAULT_SPAM_POLICY } from '#src/community/sync/rows/spam/spam-policy.ts';
import { getSpamPolicy, subscribeSpamPolicy } from './chosen-spam-policy.ts';

/** Message times by message id. */
type Quarantine = Readonly<Record<string, number>>;
/** Without a time, the message isn't spam after all. */
type Verdict = readonly [rumorId: EventId, ms: number | undefined];

const MAX_AGE_MS = 2_592_000_000;
const MAX_MESSAGES = 1000;
const WRITE_DELAY_MS = 2_000;
const NONE: ReadonlySet<string> = new Set();

const stored = new KvPrefixMap<Quarantine>({ prefix: QUARANTINE_PREFIX });
/** Verdicts since the last write, by channel. */
const queued = new Map<string, Map<EventId, Verdict[1]>>();
const idSets = new WeakMap<Quarantine, ReadonlySet<string>>();
const changes = new Listeners();
let isWatching = false;
let revision = 0;
let timer: ReturnType<typeof setTimeout> | undefined;

const keyOf = (communityIdHex: CommunityId, channelIdHex: ChannelId): string => `${communityIdHex}:${channelIdHex}`;

/** Returns the same set while its content is unchanged. Empty if the user has relaxed the spam settings. */
export function storedQuarantine(communityIdHex: CommunityId, channelIdHex: ChannelId): ReadonlySet<string> {
  const { exemptBridged, sensitivity } = getSpamPolicy();
  const quarantine = stored.get(keyOf(communityIdHex, channelIdHex));
  if (!quarantine || exemptBridged || sensitivity === 'relaxed') return NONE;
  const ids = idSets.get(quarantine) ?? new Set(Object.keys(quarantine));
  idSets.set(quarantine, ids);
  return ids;
}

/** `spam`: the ids of those messages that are spam. Ignored if the user's settings differ from the default. */
export function recordQuarantine(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  messages: readonly Pick<PlainRumor, 'rumorId' | 'ms'>[],
  spam: ReadonlySet<string>,
): void {
  if (getSpamPolicy() !== DEFAULT_SPAM_POLICY) return;
  watch();
  const key = keyOf(communityIdHex, channelIdHex);
  const known = stored.get(key) ?? {};
  const waiting = queued.get(key) ?? new Map<EventId, Verdict[1]>();
  const isKnown = (id: EventId) => (waiting.has(id) ? waiting.get(id) : known[id]) !== undefined;
  // Until the stored entries have been loaded, any of these messages may be among them.
  const changed = messages.filter(({ rumorId }) => !stored.warmed || spam.has(rumorId) !== isKnown(rumorId));
  if (changed.length === 0) return;
  for (const { ms, rumorId } of changed) waiting.set(rumorId, spam.has(rumorId) ? ms : undefined);
  queued.set(key, waiting);
  timer ??= setTimeout(() => void write(), WRITE_DELAY_MS);
}

export function subscribeQuarantine(listener: () => void): Release {
  watch();
  return changes.subscribe(listener);
}

/** Also starts loading the stored entries. */
function watch(): void {
  if (!isWatching) {
    isWatching = true;
    registerExitReset('spam quarantine', resetQuarantine);
    stored.subscribe(changed);
    subscribeSpamPolicy(changed);
  }
  void stored.ready();
}

/** Increases with every change. */
export const quarantineRevision = (): number => revision;

/** Merges verdicts into the quarantine. `undefined` if nothing changes. */
export function addToQuarantine(
  quarantine: Quarantine = {},
  found: Iterable<Verdict>,
  now: number,
): Quarantine | undefined {
  const all = new Map<string, Verdict[1]>([...Object.entries(quarantine), ...found]);
  const kept = [...all]
    .flatMap(([id, ms]) => (ms !== undefined && now - ms <= MAX_AGE_MS ? [[id, ms] as const] : []))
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
