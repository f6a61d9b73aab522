// Splits a community's data on relays into parts that fit into memory.
import { chunksOf } from '#src/core/chunks-of.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import { groupBy } from '#src/core/group-by.ts';
import { GIFT_WRAP_KIND } from '#src/core/nostr/kinds.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import { APPLY_KIND, FORM_ID } from '#src/community/admin/apply/apply-form.ts';
import { signpostId } from '#src/community/admin/apply/form-signpost.ts';
import { applyFormKeysOf } from '#src/community/admin/apply/move-apply-form.ts';
import { pulseReadKeys } from '#src/community/features/pulse/records/pulse-record.ts';
import { heldAppDataStreamKeys } from '#src/community/protocol/app-data/app-data-streams.ts';
import { heldControlStreamKeys } from '#src/community/protocol/editions/control-stream-keys.ts';
import { reportKeysOf } from '#src/community/protocol/editions/control-write-keys.ts';
import { heldGuestbookStreamKeys } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import {
  deriveBaseRekeyPseudonymKey,
  deriveDissolvedStreamKey,
  deriveRekeyPseudonymKey,
} from '#src/community/protocol/keys/stream-keys.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type {
  ChannelKey,
  Community,
  CommunityChannel,
  ControlState,
  Epoch,
  HeldRoot,
  OpenedRumorRow,
  StreamKey,
} from '#src/community/protocol/types.ts';
import { buildCommunityChannelList } from '#src/community/sync/channels/build-channel-list.ts';
import { openWraps } from '#src/community/sync/control/planes/open-wraps.ts';
import { openChatBatch } from '#src/community/sync/opening/open-chat-batch.ts';
import { findDeleted } from '#src/community/sync/restore/find-deleted.ts';
import { accessStreamOf } from '#src/community/sync/rekey/read-access-deliveries.ts';
import type { LoginKey } from './read-relay-to-end.ts';

export interface MirrorPart {
  readonly filter: NostrFilter;
  readonly keys: readonly LoginKey[];
  /** Decrypts the events that are readable. All others are junk and needn't be moved. */
  readonly open: (events: readonly NostrEvent[]) => Promise<readonly OpenedRumorRow[]>;
  /** Whether the community can move even if no relay accepts this part. */
  readonly isSpare: boolean;
}

/** Many relays reject messages larger than 64 KiB, so filters shouldn't be too long. */
const ADDRESSES_A_REQUEST = 200;
/** Only considers the latest rotations of a channel's key, because its managers could choose absurdly high epochs. */
const MAX_ROTATIONS = 1_024;
const DAY_SECS = 86_400;

/** Everything that this account can read. The community's control entries come first. */
export async function* mirrorParts(community: Community, state: ControlState): AsyncGenerator<MirrorPart, void> {
  const channels = [...state.channels.values()];
  const deliveries = await mapInSlices(channels, ({ channelIdHex }) => accessStreamOf(community, channelIdHex));
  const spare = [...heldGuestbookStreamKeys(community), ...heldAppDataStreamKeys(community)];
  const statistics = [...pulseReadKeys(community, 'day'), ...pulseReadKeys(community, 'hour')];
  yield* planeParts([...(await mirrorAddresses(community)), ...deliveries]);
  yield* planeParts(spare, { isSpare: true });
  yield* planeParts(statistics, { isSpare: true, open: async () => [] });
  yield* mailParts(community);
  for (const channel of buildCommunityChannelList(community, state)) {
    for (const part of await channelParts(channel)) {
      yield { ...part, open: async (wraps) => withoutDeleted(community, state, await part.open(wraps)) };
    }
  }
}

/** Leaves out deleted messages. Otherwise, one message that no other relay accepts could prevent the move forever. */
async function withoutDeleted(
  community: Community,
  control: ControlState,
  rows: readonly OpenedRumorRow[],
): Promise<readonly OpenedRumorRow[]> {
  const byAuthor = [...groupBy(rows, ({ author }) => author)];
  const deleted = await Promise.all(byAuthor.map(([me, own]) => findDeleted({ community, control, me }, own)));
  return rows.filter(({ rumorId }) => !deleted.some((ids) => ids.has(rumorId)));
}

/** The streams of entries and keys under all roots that this account has. */
async function mirrorAddresses(community: Community): Promise<StreamKey[]> {
  const { heldRoots, id, privateChannels } = community;
  const places = privateChannels.flatMap((channel) => rekeyPlaces(heldRoots, channel));
  const keys = [
    ...heldControlStreamKeys(community),
    deriveDissolvedStreamKey(id),
    ...(await mapInSlices(heldRoots, ({ epoch, key }) => deriveBaseRekeyPseudonymKey(key, id, epoch + 1n))),
    ...(await mapInSlices(places, ({ channelId, epoch, root }) => deriveRekeyPseudonymKey(root, channelId, epoch))),
  ];
  return [...new Map(keys.toReversed().map((key) => [key.pk, key])).values()].toReversed();
}

/** A channel's key is sent under the roots that were in force at the time. */
function rekeyPlaces(heldRoots: readonly HeldRoot[], { epoch: present, id: channelId, priors }: ChannelKey) {
  const endOf = (spans: readonly { readonly epoch: Epoch; readonly retiredAt?: number }[], epoch: Epoch) =>
    spans.find((span) => span.epoch === epoch)?.retiredAt;
  const count = Math.min(Number(present) + 1, MAX_ROTATIONS);
  const epochs = Array.from({ length: count }, (_, index) => present + 1n - BigInt(index));
  return epochs.flatMap((epoch) =>
    heldRoots
      .filter(({ epoch: rootEpoch, retiredAt = Infinity }) => {
        const wasThereBefore = (endOf(heldRoots, rootEpoch - 1n) ?? 0) <= (endOf(priors, epoch) ?? Infinity) + DAY_SECS;
        return wasThereBefore && retiredAt >= (endOf(priors, epoch - 1n) ?? 0) - DAY_SECS;
      })
      .map(({ key: root }) => ({ root, channelId, epoch })),
  );
}

const streamFilter = (keys: readonly StreamKey[]): NostrFilter => ({
  kinds: [STREAM_WRAP_KIND],
  authors: keys.map(({ pk }) => pk),
});

const planeParts = (streams: readonly StreamKey[], more: Partial<MirrorPart> = {}): MirrorPart[] =>
  chunksOf(streams, ADDRESSES_A_REQUEST).map((keys) => ({
    filter: streamFilter(keys),
    keys,
    open: (wraps) => openWraps(wraps, keys),
    isSpare: false,
    ...more,
  }));

/** The streams of all epochs of a channel. */
export async function channelParts(channel: CommunityChannel): Promise<MirrorPart[]> {
  const keys = await mapInSlices(channel.streams, ({ group }) => group);
  const distinct = [...new Map(keys.map((key) => [key.pk, key])).values()];
  return chunksOf(distinct, ADDRESSES_A_REQUEST).map((some) => ({
    filter: streamFilter(some),
    keys: some,
    open: (wraps) => openChatBatch(wraps, channel, { remember: false }),
    isSpare: false,
  }));
}

/**
 * The application form, the owner's signpost to it, and messages encrypted for staff. Optional, because anyone can
 * write there.
 */
function mailParts(community: Community): MirrorPart[] {
  const { idHex, owner } = community;
  const forms = applyFormKeysOf(community);
  const readers = [...forms, ...reportKeysOf(community)];
  const authors = [owner, ...forms.map(({ pk }) => pk)];
  const rest = { open: async () => [], isSpare: true };
  return [
    { filter: { kinds: [APPLY_KIND], authors, '#d': [FORM_ID, signpostId(idHex)] }, keys: [], ...rest },
    ...(readers.length > 0
      ? [{ filter: { kinds: [GIFT_WRAP_KIND], '#p': readers.map(({ pk }) => pk) }, keys: readers, ...rest }]
      : []),
  ];
}
