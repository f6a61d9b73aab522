import { bytesToHex, randomBytes } from '@noble/hashes/utils.js';
import { keepPreviousData, useQuery, useQueryClient } from '@tanstack/react-query';
import { useContext } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import { channelHistoryScope, channelScope } from '#src/core/names/wire-scopes.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { type GuestbookQuery, useGuestbook } from '#src/community/admin/guestbook/use-guestbook.ts';
import { APP_DATA } from '#src/community/protocol/app-data/app-data-streams.ts';
import type { Community, CommunityChannel, ControlState } from '#src/community/protocol/types.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { unreadFormerRoots } from '#src/community/sync/control/planes/former-guestbooks.ts';
import { wereNewKeysDeleted } from '#src/community/sync/rekey/were-new-keys-deleted.ts';
import { foldOnce } from '#src/community/view/fold-once.ts';
import { revisionOf } from '#src/community/view/revision-of.ts';
import { oldKeyRulesOf } from '#src/community/view/rules-of-channel.ts';
import { useGuestbookRules } from '#src/community/view/use-channel-rules.ts';
import { publishAppData } from '../app-data/publish-app-data.ts';
import { useAppData } from '../app-data/use-app-data.ts';
import { hasMoveMessagesRight, judgePlaces } from '../shared-place.ts';
import { messageChannelId } from '../topics/topic-moves.ts';
import { deletionRightsIn } from './anchor-proof.ts';
import {
  dialogIdOf,
  type DialogMessageRef,
  isValidImageRef,
  MAX_DIALOG_MESSAGES,
  MAX_DIALOG_TOPICS,
  MAX_TITLE_LENGTH,
  normalizeDialogTags,
} from './dialog-entries.ts';
import {
  type FoldedDialog,
  type FoldedDialogs,
  foldDialogs,
  mergeDialogMessages,
  NO_DIALOGS,
  wasMemberAt,
} from './fold-dialogs.ts';
import { directTagsOf } from './message-tags.ts';
import { type ReadDialogs, readDialogs, writtenThenIn } from './read-dialogs.ts';

/** The fields of a dialog that members publish. */
type DialogContent = Omit<FoldedDialog, 'anchors' | 'author' | 'createdAt'>;

/** Changes to a dialog. Absent fields keep their values. */
export interface DialogInput {
  readonly title?: string;
  readonly topicIds?: readonly ChannelId[];
  readonly tags?: readonly string[];
  /** `null` for no image. */
  readonly image?: EncryptedImageRef | null | undefined;
  /** `null` for no colour. */
  readonly color?: number | null;
}

export interface KnownDialogs extends FoldedDialogs {
  /** Stays true until it is known in which thread each dialog continues. */
  readonly isLoading: boolean;
}

export interface Dialogs extends KnownDialogs {
  /** Whether the user may edit and delete the dialog, and add messages. */
  readonly canChange: (dialog: FoldedDialog) => boolean;
  /** Resolves to the id of the new dialog. */
  readonly create: (input: DialogInput, messages: readonly TimelineMessage[]) => Promise<string>;
  readonly update: (dialogId: string, input: DialogInput) => Promise<void>;
  readonly appendMessages: (dialogId: string, messages: readonly TimelineMessage[]) => Promise<void>;
  readonly remove: (dialog: FoldedDialog) => Promise<void>;
  /** Hashtags that were added to a message separately from its text. */
  readonly directTagsFor: (message: TimelineMessage) => readonly string[];
  readonly setMessageTags: (message: TimelineMessage, tags: readonly string[]) => Promise<void>;
}

const NOTHING_READ: ReadDialogs = {
  entries: [],
  provenAnchors: new Set(),
  answeredAnchors: new Set(),
  contested: new Set(),
  unseen: new Set(),
};

/** The dialogs of a community. All components that ask for them share one result. */
export function useKnownDialogs(
  community: Community | undefined,
  channels: readonly CommunityChannel[],
  isAwaited = false,
): KnownDialogs {
  const { nostr } = useNostr();
  const { data: control } = useControlState(community, false);
  const { history } = useGuestbook(community, { poll: false });
  const { doubtful, entries, isLoading, isReady } = useAppData(community, APP_DATA.dialogs, isAwaited);
  const { given } = useGuestbookRules(community);
  const channelIds = channels.map(({ idHex }) => idHex).join();
  // Each former guestbook that is read can show who was a member at the time of writing.
  const unreadCount = community ? unreadFormerRoots(community).length : 0;
  const queryClient = useQueryClient();
  const listState = given && (given.isOpen ? 'partial' : 'whole');
  const listRevisions = [unreadCount, listState ?? 'missing', control?.banned.size ?? 0];
  // A deletion by staff only holds while they have the permission, which depends on the roster.
  const rosterRevision = control ? revisionOf(control.roster) : 0;
  const revisions = [revisionOf(entries), revisionOf(doubtful), ...listRevisions, rosterRevision];
  const listKey = ['dialogs', community?.idHex ?? '', channelIds];
  const queryKey = [...listKey, ...revisions];
  const read = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey,
    queryFn: () => {
      // Members can cause any number of revisions, and each has all dialogs.
      queryClient.removeQueries({ queryKey: listKey, type: 'inactive' });
      if (!community || !control) return NOTHING_READ;
      const isWrittenThen = writtenThenIn(community, control, given);
      const mayDelete = deletionRightsIn(control);
      const { counts } = oldKeyRulesOf(community, given, control);
      const isStaffDoubtful = () => wereNewKeysDeleted(nostr, community);
      const rules = { isWrittenThen, counts, mayDelete, isStaffDoubtful };
      return readDialogs(community.idHex, channels, { rumors: entries, doubtful, ...rules });
    },
    enabled: community !== undefined && control !== undefined && isReady,
    staleTime: Infinity,
    structuralSharing: false,
    placeholderData: keepPreviousData,
  });
  useWireScopes((scopes) => {
    const { contested, unseen } = read.data ?? NOTHING_READ;
    const isNew =
      [...contested].some((source) => scopes.has(channelScope(source))) ||
      [...unseen].some((source) => scopes.has(channelHistoryScope(source)));
    if (isNew) void queryClient.invalidateQueries({ queryKey });
  });
  const { mutedPubkeys } = useContext(MuteListContext);
  const folded = read.data && control && history ? foldRead(read.data, channels, control, history) : undefined;
  const { dialogs, messageTags } = folded ?? NO_DIALOGS;
  const isRead = !isLoading && folded !== undefined && !read.isPlaceholderData;
  return {
    messageTags,
    // Hides dialogs of muted users. Their titles and pictures would appear in the channels, and they can contain
    // messages of others.
    dialogs: dialogs.filter(({ author }) => !mutedPubkeys.has(author)),
    isLoading: community !== undefined && !isRead,
  };
}

/**
 * The dialogs, with all actions on them. Actions reject with plain English texts for the log; screens have their own.
 */
export function useDialogs(community: Community | undefined, channels: readonly CommunityChannel[]): Dialogs {
  const { nostr: pool } = useNostr();
  const { user } = useCurrentUser();
  const me = user?.pubkey;
  const { data: control } = useControlState(community, false);
  const { dialogs, isLoading, messageTags } = useKnownDialogs(community, channels, true);
  const isModerator = control !== undefined && hasMoveMessagesRight(control.roster, control.ownerHex, me);

  const publish = async (entry: Readonly<Record<string, unknown>>) => {
    if (!community || !user || !control || control.banned.has(user.pubkey)) throw new Error('Not allowed to publish');
    const isOut = await publishAppData({ community, pool, user }, APP_DATA.dialogs, entry);
    if (!isOut) throw new Error('Could not publish to any relay');
  };
  const isShared = (place: string | undefined) =>
    control !== undefined && place !== undefined && judgePlaces(channels, control)(place) === 'shared';
  const refsOf = (messages: readonly TimelineMessage[], added?: number): DialogMessageRef[] =>
    messages.map((message) => {
      const source = messageChannelId(message);
      if (!source || !isShared(source)) throw new Error('Invalid or restricted dialog source');
      return { id: message.id as EventId, source, at: message.created_at, ...(added !== undefined && { added }) };
    });
  const canChange = ({ author }: FoldedDialog) => me !== undefined && (author === me || isModerator);
  const changeable = (dialogId: string): FoldedDialog => {
    const dialog = dialogs.find(({ id }) => id === dialogId);
    if (!dialog || !canChange(dialog)) throw new Error('Not allowed to edit this dialog');
    return dialog;
  };
  const write = async (before: DialogContent, input: DialogInput) => {
    const dialog = withInput(before, input);
    const isRight =
      dialog.title !== '' &&
      dialog.title.length <= MAX_TITLE_LENGTH &&
      dialog.topicIds.length <= MAX_DIALOG_TOPICS &&
      dialog.topicIds.every(isShared) &&
      dialog.messages.length <= MAX_DIALOG_MESSAGES &&
      isValidImageRef(dialog.image);
    if (!isRight) throw new Error('Invalid or restricted dialog source');
    await publish({ type: 'dialog', dialog });
  };
  const waitForAll = () => {
    if (isLoading) throw new Error('Dialog synchronization is still in progress');
  };

  return {
    dialogs,
    messageTags,
    isLoading,
    canChange,
    async create(input, messages) {
      if (!me) throw new Error('Not allowed to publish');
      const salt = bytesToHex(randomBytes(32));
      const id = dialogIdOf(me, salt);
      await write({ id, salt, title: '', messages: refsOf(messages), topicIds: [], tags: [] }, input);
      return id;
    },
    update: async (dialogId, input) => write(contentOf(changeable(dialogId)), input),
    async appendMessages(dialogId, added) {
      waitForAll();
      const dialog = changeable(dialogId);
      const messages = mergeDialogMessages(dialog.messages, refsOf(added, nowSeconds()));
      if (messages.length > MAX_DIALOG_MESSAGES) throw new Error('Too many messages in this dialog');
      if (messages.length > dialog.messages.length) await write({ ...contentOf(dialog), messages }, {});
    },
    async remove({ id }) {
      const { author } = changeable(id);
      await publish({ type: 'delete-dialog', dialogId: id, dialogAuthor: author });
    },
    directTagsFor: (message) => directTagsOf(message, { messageTags }),
    async setMessageTags({ id, pubkey, tags: messageTagList }, tags) {
      const source = messageChannelId({ tags: messageTagList });
      if (!isShared(source) || (pubkey !== me && !isModerator)) throw new Error('Not allowed to tag this message');
      await publish({ type: 'message-tags', source, id, messageAuthor: pubkey, tags: normalizeDialogTags(tags) });
    },
  };
}

function withInput(before: DialogContent, input: DialogInput) {
  const { color = before.color, image = before.image, title = before.title, topicIds = before.topicIds } = input;
  const { color: _color, ...kept } = before;
  return {
    ...kept,
    title: title.trim(),
    topicIds: [...new Set(topicIds)],
    tags: normalizeDialogTags(input.tags ?? before.tags),
    image: image ?? null,
    ...(typeof color === 'number' && { color }),
  };
}

const foldRead = foldOnce(
  (
    { answeredAnchors, entries, provenAnchors }: ReadDialogs,
    channels: readonly CommunityChannel[],
    control: ControlState,
    history: NonNullable<GuestbookQuery['history']>,
  ): FoldedDialogs => {
    const { banned, ownerHex, roster } = control;
    return foldDialogs(entries, {
      judgePlace: judgePlaces(channels, control),
      wasMember: (author, ms) => author === ownerHex || wasMemberAt(history, author, ms),
      isBanned: (author) => banned.has(author),
      isModerator: (author) => hasMoveMessagesRight(roster, ownerHex, author),
      provenAnchors,
      answeredAnchors,
    });
  },
);

const contentOf = ({ anchors: _anchors, author: _author, createdAt: _createdAt, ...content }: FoldedDialog) => content;
