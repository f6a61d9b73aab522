// Loads the latest messages of all channels: after a login, and when a community returns to the live subscription,
// which only delivers new ones.
import { sleep } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { communityControlScope } from '#src/core/names/wire-scopes.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { openChatBatch } from '../opening/open-chat-batch.ts';
import { heldControlStreamKeys } from '#src/community/protocol/editions/control-stream-keys.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { buildCommunityChannelList } from '../channels/build-channel-list.ts';
import { livingStreams, secretStreamKeys } from '../channels/living-streams.ts';
import { readControlPlane, readGuestbookPlane } from '../control/planes/read-planes.ts';
import { prepareStreamKeys } from '../keys/derive-stream-keys.ts';
import { noteStoredWraps } from '../history/note-gap.ts';
import { streamAuthors } from '../history/stream-lanes.ts';
import { waitForStreamAuth } from '../history/wait-for-stream-auth.ts';
import { pruneControlSnapshotMarks } from '../store/control-snapshot-marks.ts';
import { ingestChannelMessages } from '../store/ingest-channel-messages.ts';
import { markPlaneWrapsSeen } from '../store/seen-wraps.ts';
import { beginSyncActivity } from '#src/core/sync/sync-activity.ts';
import { refreshCommunityState } from './community-state.ts';
import { gatherWirePlanes } from './gather-wire-planes.ts';

const TEXTS = messageDescriptorMap({
  messageHistory: { id: 'loginWarmup.messageHistory', defaultMessage: 'message history' },
  channelProgress: { id: 'loginWarmup.channelProgress', defaultMessage: '{done}/{total} channels' },
});
const MAX_CHANNELS = 200;
/** With one more for former keys, this makes ten filters. Some relays don't accept more in a request. */
const SLICE_CHANNELS = 9;
const PER_CHANNEL = 50;
const QUERY_TIMEOUT_MS = 8_000;
const RETRY_MS = 250;

export interface WarmupOptions {
  readonly signal?: AbortSignal;
  readonly onProgress?: (done: number, total: number) => void;
  /** Set to `false` to keep the records of earlier control addresses. */
  readonly pruneSnapshots?: boolean;
}

export interface WarmupResult {
  readonly communities: number;
  readonly channels: number;
  readonly messages: number;
}

interface Slice {
  readonly community: Community;
  readonly channels: readonly CommunityChannel[];
}

/** Never rejects. Missing messages are loaded when a channel is opened. */
export async function warmupCommunityHistory(
  nostr: Pick<RelayPool, 'relay'>,
  communities: readonly Community[],
  options: WarmupOptions = {},
): Promise<WarmupResult> {
  const reachable = communities.filter(({ relays }) => relays.length > 0);
  if (reachable.length === 0) return { communities: 0, channels: 0, messages: 0 };
  const activity = beginSyncActivity(translate(TEXTS.messageHistory));
  try {
    gatherWirePlanes(reachable); // registers their keys for relay logins, which are needed before any request
    // Messages that need the member lists wait for them.
    for (const community of reachable) void readGuestbookPlane(nostr, community, { maxAgeMs: 0 }).catch(() => {});
    await Promise.allSettled(reachable.map((community) => readControlPlane(nostr, community)));
    const slices = await planSlices(reachable, options);
    const total = slices.reduce((sum, { channels }) => sum + channels.length, 0);
    let done = 0;
    options.onProgress?.(0, total);
    const counts = await Promise.all(
      slices.map(async (slice) => {
        const count = await readSlice(nostr, slice, options.signal).catch(() => 0);
        done += slice.channels.length;
        options.onProgress?.(done, total);
        activity.update({ detail: translate(TEXTS.channelProgress, { done, total }) });
        return count;
      }),
    );
    const messages = counts.reduce((sum, count) => sum + count, 0);
    const summary = `${reachable.length} community(ies), ${total} channel(s), ${messages} rumor(s) decrypted`;
    syncLog('gate', `tavrine warmup: ${summary}`);
    return { communities: reachable.length, channels: total, messages };
  } finally {
    activity.end();
  }
}

/** Splits the channels into small groups, and limits their total number. */
async function planSlices(
  communities: readonly Community[],
  { pruneSnapshots = true }: WarmupOptions,
): Promise<Slice[]> {
  const slices: Slice[] = [];
  let left = MAX_CHANNELS;
  for (const community of communities) {
    const { idHex, relays } = community;
    try {
      if (pruneSnapshots) {
        const addresses = heldControlStreamKeys(community).map(({ pk }) => pk);
        await pruneControlSnapshotMarks(idHex, addresses);
      }
      const state = await refreshCommunityState(community);
      announceWireScopes([communityControlScope(idHex)]);
      const readable = buildCommunityChannelList(community, state).filter(({ streams }) => streams.length > 0);
      const channels = readable.slice(0, left);
      left -= channels.length;
      await prepareStreamKeys(channels);
      registerStreamAuthKeys(channels.flatMap(secretStreamKeys), relays);
      for (let start = 0; start < channels.length; start += SLICE_CHANNELS) {
        slices.push({ community, channels: channels.slice(start, start + SLICE_CHANNELS) });
      }
    } catch (error) {
      const message = reasonOf(error);
      syncLog('gate', `warmup fold ${idHex.slice(0, 8)} FAILED: ${message}`);
    }
  }
  return slices;
}

/** Resolves to the number of opened messages, after they are stored. */
async function readSlice(
  nostr: Pick<RelayPool, 'relay'>,
  { channels, community }: Slice,
  signal?: AbortSignal,
): Promise<number> {
  const answers = await Promise.all(community.relays.map((relay) => askRelay(nostr, relay, channels, signal)));
  const wraps = [...new Map(answers.flat().map((wrap) => [wrap.id, wrap])).values()];
  const counts = await Promise.all(
    channels.map(async (channel) => {
      const { former, present } = streamAuthors(livingStreams(channel));
      // Only the first gap is noted, and junk under former keys can have the newest.
      const parts = [former, present].map((authors) => wraps.filter(({ pubkey }) => authors.includes(pubkey)));
      for (const part of parts) await noteStoredWraps(part, [channel.idHex]);
      const rows = await openChatBatch(parts.flat(), channel, { signal });
      if (await ingestChannelMessages(community.idHex, rows)) markPlaneWrapsSeen(rows.map(({ wrapId }) => wrapId));
      return rows.length;
    }),
  );
  return counts.reduce((sum, count) => sum + count, 0);
}

/** Asks twice: a relay returns nothing for a stream whose login it has only just accepted. */
async function askRelay(
  nostr: Pick<RelayPool, 'relay'>,
  relay: string,
  channels: readonly CommunityChannel[],
  signal?: AbortSignal,
): Promise<NostrEvent[]> {
  const addresses = channels.map((channel) => streamAuthors(livingStreams(channel)));
  // People who were locked out can write any number of messages under former keys, so these have a separate limit.
  const former = { authors: addresses.flatMap((of) => of.former), limit: PER_CHANNEL * channels.length };
  const filters = [...addresses.map(({ present }) => ({ authors: present, limit: PER_CHANNEL })), former]
    .filter(({ authors }) => authors.length > 0)
    .map((filter) => ({ kinds: [STREAM_WRAP_KIND], ...filter }));
  const ask = async () => {
    await waitForStreamAuth(relay, () => channels.flatMap(secretStreamKeys));
    const timeout = AbortSignal.timeout(QUERY_TIMEOUT_MS);
    return nostr.relay(relay).query(filters, { signal: signal ? AbortSignal.any([signal, timeout]) : timeout });
  };
  const events = await ask().catch(() => []);
  if (events.length > 0 || signal?.aborted) return events;
  await sleep(RETRY_MS, signal);
  return signal?.aborted ? [] : ask().catch(() => []);
}

const pulling = new Set<string>();

/** Runs only once at a time for each community. */
export async function pullCommunityBackOnWire(nostr: Pick<RelayPool, 'relay'>, community: Community): Promise<void> {
  const { idHex } = community;
  if (pulling.has(idHex)) return;
  pulling.add(idHex);
  syncLog('wire', `community ${idHex.slice(0, 8)} back on the wire — pulling newest pages`);
  try {
    await warmupCommunityHistory(nostr, [community], { pruneSnapshots: false });
  } finally {
    pulling.delete(idHex);
  }
}
