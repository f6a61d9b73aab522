// One event store per community with its decrypted content, as rumors without signatures.
import type { Rumor } from '#src/core/contracts/events.ts';
import type { ChannelId, CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { RumorStore } from '#src/core/contracts/store.ts';
import { communityStoreTenant } from '#src/core/names/databases.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { rumorSendMs } from '#src/community/protocol/codec/rumor-send-ms.ts';
import type { Epoch, PlainRumor } from '#src/community/protocol/types.ts';

/** A rumor from a channel. */
export interface ChannelRumor extends PlainRumor {
  readonly channelIdHex: ChannelId;
  readonly epoch: Epoch;
}

export const communityStore = (communityIdHex: CommunityId): RumorStore =>
  getLocalDb().tenant(communityStoreTenant(communityIdHex));

export function toUnsignedEvent({ rumorId, author, kind, content, tags, ms, createdAt }: PlainRumor): Rumor {
  // Newly written rows have their time in a separate field. The store only keeps tags.
  const hasTime = ms === createdAt * 1000 || tagValue(tags, 'ms') !== undefined;
  const allTags = hasTime ? tags : [...tags, ['ms', String(ms % 1000)]];
  return { id: rumorId, pubkey: author, created_at: createdAt, kind, tags: allTags, content };
}

export const toPlainRumor = ({ id, pubkey, created_at, kind, tags, content }: Rumor): PlainRumor => ({
  rumorId: id as EventId,
  author: pubkey as Pubkey,
  kind,
  content,
  tags,
  ms: sendMsOf(created_at, tags),
  createdAt: created_at,
});

/** A row in the form in which the store returns it. Without the seal, which is as large as the rumor itself. */
export const asStoredRumor = (row: PlainRumor): PlainRumor => toPlainRumor(toUnsignedEvent(row));

export const toChannelRumor = (event: Rumor, channelIdHex: ChannelId): ChannelRumor => ({
  ...toPlainRumor(event),
  channelIdHex,
  epoch: epochOf(event.tags),
});

/** The channel of a rumor; `undefined` for rumors of other streams. */
export const channelOf = ({ tags }: { readonly tags: Rumor['tags'] }): ChannelId | undefined =>
  tagValue(tags, 'channel') as ChannelId | undefined;

/** Invalid rows must not prevent others from being read. */
function sendMsOf(createdAt: number, tags: Rumor['tags']): number {
  try {
    return rumorSendMs(createdAt, tags);
  } catch {
    return createdAt * 1000;
  }
}

function epochOf(tags: Rumor['tags']): Epoch {
  const text = tagValue(tags, 'epoch') ?? '';
  return /^\d{1,20}$/.test(text) ? BigInt.asUintN(64, BigInt(text)) : 0n;
}
