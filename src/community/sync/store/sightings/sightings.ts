import { nowMs } from '#src/core/clock.ts';
import type { ChannelId, CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { SIGHTINGS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { Listeners } from '#src/core/listeners.ts';
import { joinSightings, mergeSightings, type SightingsRecord } from './fold-sightings.ts';

const WRITE_DELAY_MS = 2000;

const records = new KvPrefixMap<SightingsRecord>({ prefix: SIGHTINGS_PREFIX });
/** Changed records that haven't been stored yet. */
const pending = new Map<CommunityId, SightingsRecord>();
const changes = new Listeners();
let revision = 0;
let timer: ReturnType<typeof setTimeout> | undefined;
let loading: Promise<void> | undefined;

/** Records the authors shown in a channel. Does nothing until the stored records are loaded. */
export function recordSightings(
  communityIdHex: CommunityId | undefined,
  channelIdHex: ChannelId | undefined,
  seen: Iterable<readonly [author: Pubkey, ms: number]>,
): void {
  load();
  if (!communityIdHex || !channelIdHex || !records.warmed) return;
  const record = mergeSightings(getChannelSightings(communityIdHex), channelIdHex, seen, nowMs());
  if (!record) return;
  pending.set(communityIdHex, record);
  timer ??= setTimeout(write, WRITE_DELAY_MS);
  changed();
}

/** `undefined` until the stored records are loaded. */
export function getChannelSightings(communityIdHex: CommunityId): SightingsRecord | undefined {
  load();
  if (!records.warmed) return undefined;
  const record = pending.get(communityIdHex) ?? records.get(communityIdHex);
  return record?.v === 1 ? record : undefined;
}

/** Resolves when the stored records are loaded. */
export function sightingsReady(): Promise<void> {
  load();
  return records.ready();
}

export const subscribeSightings = (listener: () => void): Release => changes.subscribe(listener);

/** Increases with every change. */
export const sightingsRevision = (): number => revision;

function resetSightings(): void {
  clearTimeout(timer);
  timer = undefined;
  loading = undefined;
  pending.clear();
}

function load(): void {
  if (loading) return;
  registerExitReset('sightings', resetSightings);
  loading = records.ready().then(() => {
    if (records.warmed) changed();
    else loading = undefined;
  });
}

function write(): void {
  timer = undefined;
  for (const [communityIdHex, record] of pending) {
    void records.update(communityIdHex, (known) => joinSightings(known, record));
  }
  pending.clear();
}

function changed(): void {
  revision++;
  changes.notify();
}
