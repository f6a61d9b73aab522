import type { ChannelId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import { groupBy } from '#src/core/group-by.ts';
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { GuestbookHistory } from '#src/community/protocol/guestbook/types.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { type PlaceVerdict, channelMessageKey } from '../shared-place.ts';
import { compareEntries } from '../topics/topic-moves.ts';
import {
  type DialogContent,
  type DialogEntry,
  dialogIdOf,
  type DialogMessageRef,
  normalizeDialogTags,
} from './dialog-entries.ts';

export interface DialogAnchor extends DialogMessageRef {
  /** The author of the message. Known even if the message is gone. */
  readonly author: Pubkey;
}

export interface FoldedDialog {
  readonly id: string;
  readonly salt?: string | undefined;
  readonly title: string;
  readonly messages: readonly DialogMessageRef[];
  readonly topicIds: readonly ChannelId[];
  readonly tags: readonly string[];
  readonly image?: EncryptedImageRef | null | undefined;
  readonly color?: number | undefined;
  /** The messages in whose threads the dialog continues, earliest first. */
  readonly anchors: readonly DialogAnchor[];
  /** Who created the dialog. */
  readonly author: Pubkey;
  /** In milliseconds. */
  readonly createdAt: number;
}

export interface FoldedDialogs {
  /** Newest first. */
  readonly dialogs: readonly FoldedDialog[];
  /** Keyed by channel, message and the message's author (`messageTagsKey`). */
  readonly messageTags: ReadonlyMap<string, readonly string[]>;
}

export const NO_DIALOGS: FoldedDialogs = { dialogs: [], messageTags: new Map() };

export interface ReadDialogEntry {
  readonly rumor: PlainRumor;
  readonly entry: DialogEntry;
}

export interface DialogRules {
  readonly judgePlace: (channelId: string) => PlaceVerdict;
  /** Whether the author was a member at that time. */
  readonly wasMember: (author: Pubkey, ms: number) => boolean;
  readonly isBanned: (author: Pubkey) => boolean;
  /** Whether the member may change what others have created. */
  readonly isModerator: (author: Pubkey) => boolean;
  /** Anchors that were proven to name a message of their author. */
  readonly provenAnchors: ReadonlySet<EventId>;
  /** Anchor messages that others have answered. Only determined where it makes a difference. */
  readonly answeredAnchors: ReadonlySet<EventId>;
}

export const messageTagsKey = (channelId: string, { id, pubkey }: Pick<TimelineMessage, 'id' | 'pubkey'>): string =>
  `${channelMessageKey(channelId, id)}:${pubkey}`;

export function foldDialogs(entries: readonly ReadDialogEntry[], rules: DialogRules): FoldedDialogs {
  const { isBanned, isModerator, judgePlace, provenAnchors, wasMember } = rules;
  const dialogs = new Map<string, FoldedDialog>();
  const messageTags = new Map<string, readonly string[]>();
  const anchors = new Map<string, DialogAnchor[]>();
  // Any member can claim any dialog as their own, so a deletion only affects what its author has created.
  const deleted = new Set<string>();
  // Authors choose the dates themselves, so the first entry isn't necessarily by the dialog's creator.
  const makers = new Map(
    entries.flatMap(({ entry, rumor: { author } }) =>
      entry.type === 'dialog' && isMadeBy(entry.dialog, author) ? [[entry.dialog.id, author] as const] : [],
    ),
  );
  const isDeleted = (id: string, author: Pubkey) => deleted.has(id) || deleted.has(`${id}:${author}`);

  for (const { entry, rumor } of entries.toSorted((a, b) => compareEntries(a.rumor, b.rumor))) {
    const { author, ms, rumorId } = rumor;
    // Anchors stay when their author is banned later, because others have answered in their threads.
    if (!wasMember(author, ms) || (isBanned(author) && entry.type !== 'anchor')) continue;
    switch (entry.type) {
      case 'anchor': {
        if (!provenAnchors.has(rumorId) || judgePlace(entry.anchor.source) !== 'shared') break;
        // Drops `added`, so that the message is sorted by when it was written. Otherwise members could keep their own
        // message below all others.
        const { added: _added, ...anchor } = entry.anchor;
        appendTo(anchors, entry.dialogId, { ...anchor, author });
        break;
      }
      case 'message-tags':
        if (judgePlace(entry.source) !== 'shared') break;
        if (author !== entry.messageAuthor && !isModerator(author)) break;
        messageTags.set(
          messageTagsKey(entry.source, { id: entry.id, pubkey: entry.messageAuthor }),
          normalizeDialogTags(entry.tags),
        );
        break;
      case 'delete-dialog': {
        const { dialogAuthor, dialogId } = entry;
        const known = dialogs.get(dialogId);
        if (author !== dialogAuthor && !isModerator(author)) break;
        if (known && known.author !== dialogAuthor) break;
        deleted.add(isModerator(author) ? dialogId : `${dialogId}:${dialogAuthor}`);
        dialogs.delete(dialogId);
        break;
      }
      case 'dialog': {
        const before = dialogs.get(entry.dialog.id);
        const creator = makers.get(entry.dialog.id) ?? before?.author ?? author;
        if (isDeleted(entry.dialog.id, creator) || (author !== creator && !isModerator(author))) break;
        const content = withoutGone(entry.dialog, judgePlace);
        if (content) dialogs.set(content.id, changed(before, content, creator, ms));
      }
    }
  }
  for (const [dialogId, all] of anchors) {
    const dialog = dialogs.get(dialogId);
    if (dialog) dialogs.set(dialogId, { ...dialog, anchors: anchorsThatCount(all, rules.answeredAnchors) });
  }
  const newestFirst = [...dialogs.values()].sort((a, b) => b.createdAt - a.createdAt || (a.id < b.id ? -1 : 1));
  return { dialogs: newestFirst, messageTags };
}

/**
 * Keeps all anchors of a member whose threads others have answered, or else the member's first one. So nobody can
 * remove replies of others from the dialog by backdating another anchor.
 */
function anchorsThatCount(all: readonly DialogAnchor[], answered: ReadonlySet<EventId>): readonly DialogAnchor[] {
  const distinct = [...groupBy(all, ({ id }) => id).values()].map(([first]) => first!);
  const counting = new Set(
    [...groupBy(distinct, ({ author }) => author).values()].flatMap((group) => {
      const withAnswers = group.filter(({ id }) => answered.has(id));
      return withAnswers.length > 0 ? withAnswers : group.slice(0, 1);
    }),
  );
  return distinct.filter((anchor) => counting.has(anchor));
}

/**
 * Whoever is on the list of a new root was a member before. Devices that joined since then have read no earlier
 * guestbook.
 */
export function wasMemberAt(history: GuestbookHistory, member: Pubkey, ms: number): boolean {
  const entries = history.get(member) ?? [];
  const entry = entries.findLast((earlier) => earlier.ms <= ms);
  return entry ? entry.state === 'join' : entries[0]?.fromSnapshot === true;
}

/** Cached, because each change folds all dialogs again, and a community can have thousands. */
const expectedIds = new WeakMap<DialogContent, { readonly author: Pubkey; readonly id: string }>();

/** The id of a dialog proves who made it. Those of older versions have no salt, and prove nothing. */
export function isMadeBy(dialog: DialogContent, author: Pubkey): boolean {
  if (dialog.salt === undefined) return false;
  let known = expectedIds.get(dialog);
  if (known?.author !== author) expectedIds.set(dialog, (known = { author, id: dialogIdOf(author, dialog.salt) }));
  return known.id === dialog.id;
}

/**
 * Returns `undefined` for a dialog that refers to channels which not all members may read. References to deleted
 * channels are only dropped.
 */
function withoutGone(content: DialogContent, judgePlace: DialogRules['judgePlace']): DialogContent | undefined {
  const places = [...content.messages.map(({ source }) => source), ...content.topicIds];
  if (places.some((place) => judgePlace(place) === 'closed')) return undefined;
  const isThere = (place: ChannelId) => judgePlace(place) === 'shared';
  if (places.every(isThere)) return content;
  return {
    ...content,
    messages: content.messages.filter(({ source }) => isThere(source)),
    topicIds: content.topicIds.filter(isThere),
  };
}

function changed(
  before: FoldedDialog | undefined,
  { anchor: _anchor, color, image, tags, ...content }: DialogContent,
  author: Pubkey,
  ms: number,
): FoldedDialog {
  return {
    ...content,
    tags: normalizeDialogTags(tags),
    image: image === undefined ? before?.image : image,
    ...(color !== undefined && { color }),
    anchors: [],
    author: before?.author ?? author,
    createdAt: before?.createdAt ?? ms,
  };
}

/** Merges the lists without duplicates, in the order in which the messages were added. */
export function mergeDialogMessages(
  existing: readonly DialogMessageRef[],
  added: readonly DialogMessageRef[],
): DialogMessageRef[] {
  const merged = new Map<string, DialogMessageRef>();
  for (const ref of [...existing, ...added]) {
    const key = channelMessageKey(ref.source, ref.id);
    if (!merged.has(key)) merged.set(key, ref);
  }
  return [...merged.values()];
}
