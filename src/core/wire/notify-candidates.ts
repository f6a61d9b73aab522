// Passes incoming messages to the code that decides about notifications. That code and the code that finds such
// messages are both in higher folders, so they connect here.
import type { ChannelId } from '../contracts/ids.ts';
import type { Release } from '../contracts/release.ts';
import { WrittenIdSet } from '../store/written-id-set.ts';

/** An incoming message or reaction that may be worth a notification. */
export interface NotifyCandidate {
  /** A community, a group on a relay, or a private conversation. */
  readonly plane: 't2' | 'nip29' | 'dm';
  readonly author: string;
  /** Unix seconds. */
  readonly createdAt: number;
  /** `createdAt` with milliseconds, if known. */
  readonly ms?: number;
  /** The author's own timestamp, if the message is sorted by its arrival instead. */
  readonly datedSecs?: number;
  /**
   * It is addressed to this user: it mentions them or one of their roles, is a reaction to them, or was sent to them
   * alone.
   */
  readonly mention: boolean;
  /** It mentions all members of its community. */
  readonly everyone?: true;
  readonly kind: number;
  readonly eventId: string;
  readonly wrapId?: string;
  /** Can be empty for groups, whose keys are derived from `relayUrl` and `groupId` when the notification is shown. */
  readonly roomKey: string;
  readonly readKey: string;
  readonly path: string;

  /** The beginning of the text, on one line. */
  readonly body?: string;
  readonly content?: string;
  readonly imetaMime?: string;
  readonly threadReply?: boolean;
  readonly threadRoot?: string;
  /** It is a reply, and may mention this user only for that reason. */
  readonly reply?: true;
  readonly reaction?: true;
  /** It replaces a message with the same author and timestamp. */
  readonly edited?: true;
  /** Not a message: its author deletes the messages with these ids. */
  readonly deletes?: readonly string[];
  readonly reactionEmoji?: string;

  readonly channelIdHex?: ChannelId;
  readonly authorNickname?: string;
  /** It was encrypted with a key that only the channel's writers have. */
  readonly atWriter?: true;
  readonly relayUrl?: string;
  readonly groupId?: string;
  readonly peer?: string;
  readonly git?: {
    readonly action: 'issue' | 'pr' | 'comment' | 'status';
    readonly repository: string;
    readonly ticketId?: string;
    readonly ticketTitle?: string;
  };
}

const MAX_BODY = 140;
const MAX_EARLY = 256;

type Receiver = (candidates: readonly NotifyCandidate[]) => void;
type CandidateFilter = (candidate: NotifyCandidate) => boolean;

let receiver: Receiver | undefined;
let filter: CandidateFilter | undefined;
/** Messages that have arrived before there was a receiver. Undefined while no account receives any. */
let early: readonly NotifyCandidate[] | undefined;
const routedWraps = new WrittenIdSet();

/**
 * Call it when an account begins to receive messages. They wait for the first receiver, which needs the account's
 * settings. After the release they are dropped, because the next ones may belong to another account.
 */
export function keepEarlyCandidates(): Release {
  early ??= [];
  return () => {
    early = undefined;
  };
}

/** There is only one receiver; a later one replaces the earlier. */
export function onNotifyCandidates(next: Receiver): Release {
  receiver = next;
  const waiting = early ?? [];
  early &&= [];
  dispatchNotifyCandidates(waiting.filter(passesNotifyCandidateFilter));
  return () => {
    if (receiver === next) receiver = undefined;
  };
}

export function dispatchNotifyCandidates(candidates: readonly NotifyCandidate[]): void {
  if (candidates.length === 0) return;
  if (!receiver) {
    // On a new device, thousands of old messages can arrive after a new one.
    early &&= [...early, ...candidates].toSorted((a, b) => a.createdAt - b.createdAt).slice(-MAX_EARLY);
    return;
  }
  try {
    receiver(candidates);
  } catch (error) {
    console.error(error);
  }
}

/** Called again before a delayed notification is shown, because its author may have been banned meanwhile. */
export function setNotifyCandidateFilter(next: CandidateFilter): Release {
  filter = next;
  return () => {
    if (filter === next) filter = undefined;
  };
}

export function passesNotifyCandidateFilter(candidate: NotifyCandidate): boolean {
  try {
    return filter?.(candidate) ?? true;
  } catch {
    return true; // One notification too many is better than a missed message.
  }
}

/** Records that the page has handled these wraps, for the messages of the service worker. */
export function markWrapsRouted(ids: Iterable<string>): void {
  for (const id of ids) routedWraps.add(id);
}
export const wasWrapRouted = (id: string): boolean => routedWraps.has(id);
export const resetRoutedWraps = (): void => routedWraps.clear();

/** The text of a message without the URLs of its files, which aren't worth reading. */
export function textBesideFiles(content: string, tags: Tags): string {
  const urls = tags.flatMap(([name, ...fields]) =>
    name === 'imeta' ? fields.flatMap((field) => (/^url \S/.test(field) ? [field.slice(4)] : [])) : [],
  );
  return urls.length === 0
    ? content
    : content
        .split(/(\s+)/)
        .filter((word) => !urls.includes(word))
        .join('')
        .trim();
}

/** `undefined` for a blank text. */
export function notifyBody(content: string): string | undefined {
  return truncateNotificationText(content.replace(/\s+/g, ' ').trim()) || undefined;
}

export function truncateNotificationText(text: string, max = MAX_BODY): string {
  if (text.length <= max) return text;
  const half = /[\ud800-\udbff]$/; // the first half of a surrogate pair, as in emoji
  return `${text.slice(0, max - 1).replace(half, '')}…`;
}

type Tags = readonly (readonly string[])[];

/** The type of the first attachment that has one (NIP-92), or of a message that is a file (NIP-17). */
export function imetaMimeOf(tags: Tags): string | undefined {
  const fields = tags.filter(([name]) => name === 'imeta').flatMap((tag) => tag.slice(1));
  return (
    fields
      .find((field) => field.startsWith('m '))
      ?.slice(2)
      .trim() ||
    tags.find(([name]) => name === 'file-type')?.[1] ||
    undefined
  );
}

/**
 * Whether a message is a reply within a thread: a comment (NIP-22), or a chat message that names the message it replies
 * to.
 */
export function isThreadReply(kind: number, tags: Tags): boolean {
  if (kind === 1111) return true;
  if (kind === 9 && tags.some(([name, id, , marker]) => name === 'e' && id && marker === 'reply')) return true;
  return tags.some(([name, id]) => name === 'E' && !!id);
}
