// The name and image of the room in a notification, as stored on this device.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { steadyMs } from '#src/core/clock.ts';
import { parseCommunityId, type ChannelId } from '#src/core/contracts/ids.ts';
import { policyMediaUrl, type MediaPolicy } from '#src/core/media/media-policy.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { GROUP_METADATA_KIND } from '#src/core/nostr/kinds.ts';
import { translate } from '#src/i18n/translate.ts';
import { encryptedImageThumbnail } from '#src/media/encrypted/image-thumbnail.ts';
import { isEncryptedImageRef } from '#src/community/protocol/editions/community-metadata.ts';
import { channelDisplayName } from '#src/community/sync/channels/build-channel-list.ts';
import { loadFoldedControlState } from '#src/community/sync/control/fold-control.ts';
import { NOTIFICATION_MESSAGES } from '../text/notification-messages.ts';

const KEPT_MS = 60_000;
/** A timely notification is better than one with its image. */
const PICTURE_TIMEOUT_MS = 4_000;

export type NotifyingRoom =
  | { readonly communityId: string; readonly channelId: string }
  | { readonly relay: string; readonly groupId: string };

interface RoomIdentity {
  readonly title?: string | undefined;
  readonly image?: string | undefined;
}

export interface PictureSources {
  readonly mediaPolicy: MediaPolicy;
  readonly blossomServers: readonly string[];
}

const kept = new BoundedMap<string, { readonly atMs: number; readonly identity: Promise<RoomIdentity> }>(64);

/** Unknown fields are missing. */
export function roomIdentity(room: NotifyingRoom, sources: PictureSources): Promise<RoomIdentity> {
  const key = 'groupId' in room ? `h:${room.relay}|${room.groupId}` : `t2:${room.communityId}:${room.channelId}`;
  const known = kept.get(key);
  if (known && steadyMs() - known.atMs < KEPT_MS) return known.identity;
  const loading = 'groupId' in room ? groupIdentity(room, sources) : channelIdentity(room, sources);
  const identity = loading.catch(() => ({}));
  kept.renew(key, { atMs: steadyMs(), identity });
  return identity;
}

async function groupIdentity(
  { groupId, relay }: Extract<NotifyingRoom, { groupId: string }>,
  { mediaPolicy }: PictureSources,
): Promise<RoomIdentity> {
  const store = await getEventStore();
  const [event] = await store.query([{ kinds: [GROUP_METADATA_KIND], '#d': [groupId], limit: 1 }], { relay });
  const valueOf = (tag: string) => event?.tags.find(([name]) => name === tag)?.[1] || undefined;
  return { title: valueOf('name'), image: policyMediaUrl(valueOf('picture'), mediaPolicy) };
}

async function channelIdentity(
  { channelId, communityId }: Extract<NotifyingRoom, { channelId: string }>,
  { blossomServers, mediaPolicy }: PictureSources,
): Promise<RoomIdentity> {
  const id = parseCommunityId(communityId);
  const state = id && (await loadFoldedControlState(id));
  const icon = state?.metadata?.icon;
  const channel = state?.channels.get(channelId as ChannelId);
  return {
    title: titleOf(state?.metadata?.name, channel && channelDisplayName(undefined, state, channel.channelIdHex)),
    image: isEncryptedImageRef(icon)
      ? await encryptedImageThumbnail(icon, {
          servers: blossomServers,
          policy: mediaPolicy,
          signal: AbortSignal.timeout(PICTURE_TIMEOUT_MS),
        })
      : undefined,
  };
}

function titleOf(community: string | undefined, channel: string | undefined): string | undefined {
  if (community && channel) return translate(NOTIFICATION_MESSAGES.roomTitle, { community, channel });
  return community || (channel && translate(NOTIFICATION_MESSAGES.channelTitle, { channel }));
}
