import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { lendStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { commentRootEventId, firstETagId } from '#src/chat/timeline/fold/message-references.ts';
import { CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { WrapIntake } from '#src/community/sync/history/wrap-intake.ts';
import { CHANNEL_MESSAGE_KINDS } from '#src/community/sync/store/channel-kinds.ts';
import { channelParts } from '../../relays/mirror-parts.ts';
import { readRelayToEnd } from '../../relays/read-relay-to-end.ts';
import { readStoredRows } from '../read-stored-rows.ts';
import type { ChannelSweep, SweptRow } from './types.ts';

const NOT_STORED = messageDescriptor({
  id: 'useHistoryAudit.notStored',
  defaultMessage: "This device couldn't save what it has read. Free some space and try again.",
});

interface SweepSetup {
  readonly pool: Pick<RelayPool, 'relay'>;
  readonly community: Community;
  readonly sinceMs: number;
  /** Relays that have stopped answering. They are skipped for the remaining channels. */
  readonly silent: Set<RelayUrl>;
  readonly signal: AbortSignal;
}

/** Reads a channel completely from every relay, and stores what this device lacked. */
export async function sweepChannel(channel: CommunityChannel, setup: SweepSetup): Promise<ChannelSweep> {
  const { community, silent } = setup;
  const found = await readRelays(channel, setup);
  const { idHex: channelIdHex, isPrivate, name, streams } = channel;
  return {
    channelIdHex,
    name,
    isPrivate,
    ...(await readStored(channel, setup)),
    queriedEpochs: [...new Set(streams.map(({ epoch }) => epoch))],
    isExhausted: found > 0 && silent.size < community.relays.length,
    relays: community.relays.map((url) => ({ url, failed: silent.has(url) })),
  };
}

/** Resolves to the number of wraps. */
async function readRelays(
  channel: CommunityChannel,
  { community, pool, signal, silent, sinceMs }: SweepSetup,
): Promise<number> {
  const intake = new WrapIntake({ community, channel, signal, inBackground: true });
  const sinceSecs = sinceMs > 0 ? Math.floor(sinceMs / 1000) : undefined;
  let count = 0;
  const onPage = async (wraps: readonly NostrEvent[]) => {
    count += wraps.length;
    // Includes wraps seen before, because the device may have lost their contents.
    await intake.take(wraps, { reopen: true });
  };
  for (const part of await channelParts(channel)) {
    const giveBackKeys = lendStreamAuthKeys(part.keys, community.relays);
    const read = async (relay: RelayUrl) => {
      if (!(await readRelayToEnd(pool, relay, { ...part, sinceSecs, signal, onPage }))) silent.add(relay);
    };
    try {
      await Promise.all(community.relays.filter((relay) => !silent.has(relay)).map(read));
    } finally {
      giveBackKeys();
    }
  }
  signal.throwIfAborted();
  if (intake.storeFailed) throw new Error(translate(NOT_STORED));
  return count;
}

async function readStored(
  { idHex }: CommunityChannel,
  { community, signal, sinceMs }: SweepSetup,
): Promise<Pick<ChannelSweep, 'messageCount' | 'rows'>> {
  const swept: SweptRow[] = [];
  let messageCount = 0;
  for await (const { rows } of readStoredRows(community.idHex, idHex, Math.floor(sinceMs / 1000), signal)) {
    for (const row of rows) {
      const { epoch, kind, rumorId: id } = row;
      if (CHANNEL_MESSAGE_KINDS.includes(kind)) messageCount++;
      const edits = kind === CHANNEL_EDIT_KIND ? firstETagId(row) : undefined;
      swept.push({ id, epoch, replyTo: commentRootEventId(row), edits });
    }
  }
  return { rows: swept, messageCount };
}
