// Decides whether and how a message notifies. This file contains all the rules and nothing else.
import type { RoomLevel } from '#src/accounts/lists/use-notification-levels.ts';
import type { PushPrefs } from '#src/core/config/app-config.ts';
import { normalizeRelayUrl } from '#src/core/config/relay-url.ts';
import type { ChannelId, RelayUrl } from '#src/core/contracts/ids.ts';
import {
  COMMUNITY_ROOM_PREFIX,
  dmReadKey,
  groupReadKey,
  groupRoomKey,
  tavrineChannelReadKey,
  threadRoomKey,
} from '#src/core/names/room-keys.ts';
import type { NotifyCandidate } from '#src/core/wire/notify-candidates.ts';
import { buildRoutePath, parseRoutePath } from '#src/shell/routes/route-path.ts';
import { isAfterJoin } from '#src/community/view/read-marks/channel-activity.ts';
import { extractNostrMentions } from '../text/notification-text.ts';

/** Clocks may be slightly ahead. */
const SOON_MS = 5_000;
const MAX_AHEAD_MS = 3_600_000;
/** After this many sounds within `SOUND_WINDOW_MS`, a room notifies silently. */
const MAX_SOUNDS = 5;
export const SOUND_WINDOW_MS = 120_000;

/** Shared by all message requests, because there can be many strangers. */
export const REQUESTS_TAG = 'dm-requests';

/** What a room has notified about before. */
export interface RoomPast {
  /** The timestamp of the newest message that notified, in seconds. */
  readonly lastSecs: number;
  readonly eventIds: ReadonlySet<string>;
  /** When messages notified recently. */
  readonly soundMs: readonly number[];
}

export interface Surroundings {
  readonly self: string;
  /** In relay time. Older messages arrived before the app began to notify. */
  readonly startSecs: number;
  readonly nowMs: number;
  readonly prefs: PushPrefs;
  readonly mutedPubkeys: ReadonlySet<string>;
  /** Whether a text contains a word that the user has muted; undefined if there are no such words. */
  readonly isMutedText?: ((text: string) => boolean) | undefined;
  /** Blocked by the operator: messages of these users are never shown. */
  readonly isBlocked: (pubkey: string) => boolean;
  /** For groups whose candidates don't name their relay. */
  readonly groupRelays: ReadonlyMap<string, RelayUrl>;
  /** By community id, in milliseconds. */
  readonly joinedAtMs: ReadonlyMap<string, number>;
  readonly channelLevel: (relay: RelayUrl, group: string) => RoomLevel;
  readonly tavrineChannelLevel: (prefix: string, communityId: string, channelId: ChannelId) => RoomLevel;
  readonly dmLevel: (conversation: string) => RoomLevel;
  /** Whether the account has chosen to talk there or knows everyone in it. */
  readonly isKnownConversation: (conversation: string) => boolean;
  readonly getLastRead: (key: string) => number;
  readonly isRoomActive: (key: string) => boolean;
  readonly pastOf: (roomKey: string) => RoomPast | undefined;
}

/** The room that notifies, and where its notification leads. */
interface Room {
  readonly roomKey: string;
  readonly readKey: string;
  readonly path: string;
}

export interface NotifyVerdict extends Room {
  readonly type: 'notify';
  /** A notification replaces the previous one with the same tag, and both share one limit of sounds. */
  readonly tag: string;
  /** From a stranger, whose text and name aren't shown. */
  readonly isRequest: boolean;
  /** Whether the tab's icon gets the red dot. */
  readonly marksIcon: boolean;
  readonly rings: boolean;
}

export type Verdict = { readonly isStranger?: boolean } & (
  | NotifyVerdict
  | { readonly type: 'silent'; readonly roomKey: string }
  /** Its timestamp is in the future, so it is judged again after this time. */
  | { readonly type: 'later'; readonly roomKey: string; readonly delayMs: number }
);

export function judgeCandidate(candidate: NotifyCandidate, around: Surroundings): Verdict {
  const { author, createdAt, eventId, plane, reaction } = candidate;
  const place = plane === 'nip29' ? groupPlace(candidate, around) : roomPlace(candidate, around);
  const { isStranger = false, level, readKey, roomKey } = place;
  const silent = { type: 'silent', roomKey, isStranger } as const;

  if (createdAt <= around.startSecs) return { type: 'silent', roomKey };
  const aheadMs = createdAt * 1000 - around.nowMs;
  if (aheadMs > MAX_AHEAD_MS) return { type: 'silent', roomKey };
  if (aheadMs > SOON_MS) return { type: 'later', roomKey, delayMs: aheadMs - SOON_MS + 1 };
  if (author === around.self || around.mutedPubkeys.has(author) || around.isBlocked(author)) {
    return { type: 'silent', roomKey };
  }
  if (around.isMutedText?.(candidate.content ?? '')) return { type: 'silent', roomKey };

  const isRequest = isStranger && around.prefs.dmRequests !== 'full';
  if (isRequest && around.prefs.dmRequests === 'off') return silent;
  if (!isWanted(candidate, level, around)) return silent;
  if (reaction && !around.prefs.reactions) return silent;
  if (readKey && around.getLastRead(readKey) >= createdAt) return silent;
  if (isOnScreen(candidate, roomKey, around.isRoomActive)) return silent;

  const past = around.pastOf(roomKey);
  if (past && (eventId ? past.eventIds.has(eventId) : createdAt <= past.lastSecs)) return silent;
  const tag = isRequest ? REQUESTS_TAG : roomKey;
  const recent = around.pastOf(tag)?.soundMs.filter((ms) => around.nowMs - ms < SOUND_WINDOW_MS) ?? [];
  return {
    type: 'notify',
    roomKey,
    tag,
    readKey,
    path: place.path,
    isStranger,
    isRequest,
    marksIcon: plane === 'dm' || candidate.everyone === true || (candidate.mention && !reaction),
    rings: recent.length < MAX_SOUNDS,
  };
}

function isWanted(candidate: NotifyCandidate, level: RoomLevel, { prefs, self }: Surroundings): boolean {
  const { everyone = false, mention, reaction, reply, threadReply } = candidate;
  if (level === 'mentions') return everyone || (mention && (prefs.replies || !isMereReply(candidate, self)));
  if (level === 'answers') return mention && (reaction || (prefs.replies && (reply || threadReply))) === true;
  return level === 'all';
}

/** A thread that fills the screen covers its room, so both are checked. */
export const isOnScreen = (
  { threadRoot }: NotifyCandidate,
  roomKey: string,
  isRoomActive: Surroundings['isRoomActive'],
): boolean => isRoomActive(roomKey) || (threadRoot !== undefined && isRoomActive(threadRoomKey(roomKey, threadRoot)));

/** Whether the message mentions the user only because it is a reply to them. */
const isMereReply = ({ content = '', reply }: NotifyCandidate, self: string): boolean =>
  reply === true && !extractNostrMentions(content).includes(self);

interface Place extends Room {
  readonly level: RoomLevel;
  readonly isStranger?: boolean;
}

const NOWHERE = { readKey: '', path: '', level: 'nothing' } as const;

function groupPlace({ eventId, groupId, relayUrl, roomKey, threadRoot }: NotifyCandidate, around: Surroundings): Place {
  const relay = relayUrl
    ? (normalizeRelayUrl(relayUrl) ?? (relayUrl as RelayUrl))
    : groupId && around.groupRelays.get(groupId);
  if (!groupId || !relay) return { ...NOWHERE, roomKey };
  return {
    roomKey: groupRoomKey(relay, groupId),
    readKey: groupReadKey(relay, groupId),
    path: buildRoutePath({ kind: 'nip29', relayUrl: relay, groupId, threadRoot, messageId: eventId }),
    level: around.channelLevel(relay, groupId),
  };
}

function roomPlace(candidate: NotifyCandidate, around: Surroundings): Place {
  const { channelIdHex, createdAt, path, peer, plane, roomKey } = candidate;
  if (plane === 'dm') {
    return {
      roomKey,
      readKey: peer ? dmReadKey(peer) : '',
      path,
      level: peer ? around.dmLevel(peer) : 'all',
      isStranger: peer ? !around.isKnownConversation(peer) : false,
    };
  }
  if (!path) return { ...NOWHERE, roomKey };
  const route = parseRoutePath(path.split('?', 1)[0] ?? '');
  const communityId = route?.kind === 'tavrine' ? route.communityId : '';
  if (communityId && !isAfterJoin(createdAt * 1000, around.joinedAtMs.get(communityId))) return { ...NOWHERE, roomKey };
  return {
    roomKey,
    readKey: channelIdHex ? tavrineChannelReadKey(channelIdHex) : '',
    path,
    level:
      communityId && channelIdHex
        ? around.tavrineChannelLevel(COMMUNITY_ROOM_PREFIX, communityId, channelIdHex)
        : 'all',
  };
}
