// Incoming messages on their way to whoever decides about notifications. That stands in a higher folder, as do those who
// find such messages, so they meet here.
import type { Release } from '../contracts/release.ts';
import { WrittenIdSet } from '../store/written-id-set.ts';

/** One incoming message or reaction that may be worth a notification. */
export interface NotifyCandidate {
  /** A community, a group on a relay, or a private conversation. */
  readonly plane: 't2' | 'nip29' | 'dm';
  readonly author: string;
  /** Unix seconds. */
  readonly createdAt: number;
  /** The same moment in milliseconds, where it is known. */
  readonly ms?: number;
  /** As its author says, where it stands at the time when it came. */
  readonly datedSecs?: number;
  /** It is meant for this person: it names them or a role of theirs, reacts to them, or was sent to them alone. */
  readonly mention: boolean;
  /** It is meant for all members of its community. */
  readonly everyone?: true;
  readonly kind: number;
  readonly eventId: string;
  readonly wrapId?: string;
  /** Can be empty for groups, whose keys the presenter makes from `relayUrl` and `groupId`. */
  readonly roomKey: string;
  readonly readKey: string;
  readonly path: string;

  /** The beginning of the text, in one line. */
  readonly body?: string;
  readonly content?: string;
  readonly imetaMime?: string;
  readonly threadReply?: boolean;
  readonly threadRoot?: string;
  /** It answers a message, and may name this person for that alone. */
  readonly reply?: true;
  readonly reaction?: true;
  /** It takes the place of a message of the same author and date. */
  readonly edited?: true;
  /** It is no message: its author takes these back. */
  readonly deletes?: readonly string[];
  readonly reactionEmoji?: string;

  readonly channelIdHex?: string;
  readonly authorNickname?: string;
  /** It came under a key that only the channel's writers have. */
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

type Receiver = (candidates: readonly NotifyCandidate[]) => void;
type CandidateFilter = (candidate: NotifyCandidate) => boolean;

let receiver: Receiver | undefined;
let filter: CandidateFilter | undefined;
const routedWraps = new WrittenIdSet();

/** There is one receiver; a later one takes the place of the earlier. */
export function onNotifyCandidates(next: Receiver): Release {
  receiver = next;
  return () => {
    if (receiver === next) receiver = undefined;
  };
}

export function dispatchNotifyCandidates(candidates: readonly NotifyCandidate[]): void {
  if (candidates.length === 0) return;
  try {
    receiver?.(candidates);
  } catch (error) {
    console.error(error);
  }
}

/** Asked again before a notification that has waited: its author may have been banned meanwhile. */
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
    return true; // A notification too many is better than a missed message.
  }
}

/** Tells the service worker's messages that the page has taken care of these wraps. */
export function markWrapsRouted(ids: Iterable<string>): void {
  for (const id of ids) routedWraps.add(id);
}
export const wasWrapRouted = (id: string): boolean => routedWraps.has(id);
export const resetRoutedWraps = (): void => routedWraps.clear();

/** What a message says beside its files: their addresses are nothing to read. */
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

/** Nothing for a text without words. */
export function notifyBody(content: string): string | undefined {
  return truncateNotificationText(content.replace(/\s+/g, ' ').trim()) || undefined;
}

export function truncateNotificationText(text: string, max = MAX_BODY): string {
  if (text.length <= max) return text;
  const half = /[\ud800-\udbff]$/; // the first part of an emoji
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

/** Whether a message answers within a thread: a comment (NIP-22), or a chat message that names what it replies to. */
export function isThreadReply(kind: number, tags: Tags): boolean {
  if (kind === 1111) return true;
  if (kind === 9 && tags.some(([name, id, , marker]) => name === 'e' && id && marker === 'reply')) return true;
  return tags.some(([name, id]) => name === 'E' && !!id);
}
