import { ArrowLeft, Link, MessagesSquare, Pencil, RotateCw } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { sleep } from '#src/core/clock.ts';
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import { tavrineThreadReadKey } from '#src/core/names/room-keys.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import type { TavrineRoute } from '#src/shell/routes/route-path.ts';
import { useLocation } from '#src/shell/routes/router.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { AwaitedPage } from '#src/shell/ui/parts/awaited-page.tsx';
import { usePageTitle } from '#src/shell/ui/panes/page-title.ts';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { useReadMarker } from '#src/accounts/read-marks/read-state-context.ts';
import { ConversationMessage } from '#src/chat/conversation/conversation-message.tsx';
import { Conversation } from '#src/chat/conversation/conversation.tsx';
import type { ConversationWriting } from '#src/chat/conversation/types.ts';
import { useSteady } from '#src/chat/conversation/use-steady.ts';
import { useUnreadDividerId } from '#src/chat/read-marks/use-unread-divider-id.ts';
import { useWhenSeen } from '#src/chat/read-marks/use-when-seen.ts';
import type { TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { useMessagesToShow } from '#src/chat/timeline/list/hidden/use-messages-to-show.ts';
import { outgoingTags } from '#src/community/view/channel/outgoing-tags.ts';
import { useChannelLimits } from '#src/community/view/channel/use-channel-limits.ts';
import { useChannelWriting } from '#src/community/view/channel/use-channel-writing.ts';
import { mayWriteAtAll, useCommunityPage } from '#src/community/view/community-page.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';
import { useShownMessages } from '#src/community/view/shown-messages.ts';
import { SelectionBar } from '../choosing/selection-bar.tsx';
import { type ArrivalsByChannel, SourceChannel } from '../source-channel.tsx';
import { transportToSources } from '../source-transport.ts';
import { messageChannelId } from '../topics/topic-moves.ts';
import { useTopics } from '../topics/use-topics.ts';
import { DialogChips } from './dialog-card.tsx';
import { DialogBranchView } from './dialog-branch-view.tsx';
import { dialogFlow, threadRootOf } from './dialog-flow.ts';
import { dialogMessageExtras, withAnswered } from './dialog-message-extras.tsx';
import { DIALOG_TEXTS } from './dialog-texts.ts';
import type { FoldedDialog } from './fold-dialogs.ts';
import { firstMessageOf, threadToGoOnIn } from './message-to-answer.ts';
import { useAnsweredElsewhere } from './use-answered-elsewhere.tsx';
import { useBranchRows } from './use-branch-rows.tsx';
import { dialogRoute, type DialogVisit, useDialogLinks } from './use-dialog-links.ts';
import { type Dialogs, useDialogs } from './use-dialogs.ts';
import { useDialogSources } from './use-dialog-sources.ts';
import { type FirstMessage, useFirstMessage } from './use-first-message.ts';
import { useOpenBranch } from './use-open-branch.ts';

const MESSAGES = messageDescriptorMap({
  firstMessageHelp: { id: 'dialogs.firstMessageHelp', defaultMessage: 'Write the first message to start this dialog.' },
  replyPlaceholder: { id: 'dialogs.replyPlaceholder', defaultMessage: 'Reply in this dialog…' },
  missingSource: {
    id: 'dialogs.missingSource',
    defaultMessage: 'Some messages are unavailable. Retry loading the conversation.',
  },
});

const READ_BACK_MS = 500;

export interface DialogViewProps {
  readonly route: TavrineRoute;
}

/** Shows the dialog that the URL names as one conversation. */
export function DialogView({ route }: DialogViewProps) {
  const { formatMessage } = useAppIntl();
  const { channels, community } = useCommunityPage();
  const dialogs = useDialogs(community, channels);
  const dialog = dialogs.dialogs.find(({ id }) => id === route.dialogId);
  // It takes a moment until a new dialog is read back.
  const isGone = useDelayedFlag(!dialog && !dialogs.isLoading, READ_BACK_MS);
  if (dialog) return <OpenDialog key={dialog.id} dialog={dialog} dialogs={dialogs} route={route} />;
  if (!isGone) return <AwaitedPage />;
  return <EmptyState icon={<MessagesSquare />}>{formatMessage(DIALOG_TEXTS.noResults)}</EmptyState>;
}

interface OpenDialogProps extends DialogViewProps {
  readonly dialog: FoldedDialog;
  readonly dialogs: Dialogs;
}

const NOT_TYPING = () => {};

function OpenDialog({ dialog: folded, dialogs, route }: OpenDialogProps) {
  const { formatMessage } = useAppIntl();
  const page = useCommunityPage();
  const { channels, communityId, me } = page;
  const main = channels.find(({ idHex }) => idHex === MAIN_CHANNEL_ID);
  const first = useFirstMessage(folded, main);
  const { sent } = first;
  const dialog = sent && me ? { ...folded, anchors: [...folded.anchors, { ...sent, author: me }] } : folded;
  const { anchors } = dialog;
  const { branch, closeBranch, openBranch } = useOpenBranch(route, dialog);
  const visit = useLocation().state as DialogVisit | null;
  const sources = useDialogSources(dialog);
  const [arrivals, setArrivals] = useState<ArrivalsByChannel>(new Map());
  const shown = channels.filter(
    (channel) => channel === main || sources.known.has(channel.idHex) || channel.idHex === branch?.source,
  );
  const isLoading =
    (sources.known.size === 0 && sources.isLoading) ||
    shown.some(({ idHex }) => arrivals.get(idHex)?.transport.isLoading ?? true);

  const all = [...arrivals.values()];
  const known = all.flatMap(({ messages, replies, transport }) =>
    [...messages, ...replies].filter(({ id }) => !transport.quarantinedIds?.has(id)),
  );
  const goesOnIn = threadToGoOnIn(anchors, known);
  const flow = dialogFlow(dialog, useMessagesToShow(known), goesOnIn);
  const messages = flow.messages.map((message) => {
    const thread = flow.branches.get(message.id)?.rootId ?? goesOnIn?.id;
    return withAnswered(message, thread);
  });
  useShownMessages(messages);
  const { allMessages, answeredElsewhere } = useAnsweredElsewhere(messages);
  const newDividerId = useReadMarks(goesOnIn?.id, messages, isLoading);
  const canWrite = mayWriteAtAll(page);
  const rows = useBranchRows({ arrivals, canWrite, flow: { ...flow, messages }, goesOnIn, known, openBranch });

  const messageExtras = dialogMessageExtras(communityId, dialog);
  const general = (main && arrivals.get(main.idHex)?.transport) ?? all[0]?.transport;
  const transport: TimelineTransport = {
    ...(general && transportToSources(general, all)),
    messages,
    isLoading,
    canWrite,
    canModerate: false,
    isRumor: true,
    ...WHOLE,
  };
  const writing = useDialogWriting({
    arrivals,
    dialog,
    first,
    // Another member may have started the thread already, or the first message was just discarded.
    isUnsure: sent ? !messages.some(({ id }) => id === sent.id) : anchors.length === 0 && dialogs.isLoading,
    main,
    messages,
    question: goesOnIn && firstMessageOf(goesOnIn, messages),
  });
  const anchorOfBranch = anchors.find(({ id }) => id === branch?.rootId);
  return (
    <>
      {shown.map((channel) => (
        <SourceChannel
          key={channel.idHex}
          channel={channel}
          ids={withRoot(sources.known.get(channel.idHex), branch?.source === channel.idHex ? branch.rootId : undefined)}
          setArrivals={setArrivals}
        />
      ))}
      <DialogBranchView
        branch={branch}
        transport={branch && arrivals.get(branch.source)?.transport}
        root={known.find(({ id }) => id === branch?.rootId)}
        answerable={anchorOfBranch && firstMessageOf(anchorOfBranch, known)}
        onClose={closeBranch}
      >
        <Conversation
          id={`dialog:${dialog.id}`}
          room={dialogRoute(communityId, dialog.id)}
          focus={{ messageId: visit?.dialogMessageId }}
          transport={transport}
          allMessages={allMessages}
          newDividerId={newDividerId}
          writing={canWrite ? writing : undefined}
          messageExtras={messageExtras}
          aroundMessage={rows.aroundMessage}
          renderMessage={(message, continuation, propsOf) => {
            const changes = { ...answeredElsewhere(message), ...rows.changesOf(message) };
            if (Object.keys(changes).length === 0) return undefined;
            return <ConversationMessage {...propsOf()} {...changes} continuation={continuation} />;
          }}
          header={
            <>
              <DialogHeader dialog={dialog} canChange={dialogs.canChange(dialog)} />
              <SelectionBar />
              {sources.missing.length > 0 && (
                <StatusRow isBusy={sources.isLoading} onRetry={sources.retry}>
                  {formatMessage(sources.isLoading ? COMMON_MESSAGES.loading : MESSAGES.missingSource)}
                </StatusRow>
              )}
            </>
          }
          emptyState={
            <EmptyState icon={<MessagesSquare />}>{canWrite && formatMessage(MESSAGES.firstMessageHelp)}</EmptyState>
          }
          aboveComposer={
            first.error && (
              <StatusRow isBusy={false} onRetry={first.retry}>
                {first.error}
              </StatusRow>
            )
          }
        />
      </DialogBranchView>
    </>
  );
}

const NO_IDS: readonly EventId[] = [];

const withRoot = (ids: readonly EventId[] = NO_IDS, rootId: EventId | undefined): readonly EventId[] =>
  !rootId || ids.includes(rootId) ? ids : [...ids, rootId];

/** A dialog is always loaded completely. It has no threads of its own and no pinned messages. */
const WHOLE = {
  hasMore: false,
  hasNewer: false,
  isLoadingOlder: false,
  isLoadingNewer: false,
  loadOlder: undefined,
  loadNewer: undefined,
  returnToPresent: undefined,
  noteFollowing: undefined,
  rotationDividerIds: undefined,
  quarantinedIds: undefined,
  threadRepliesFor: undefined,
  replyCountFor: undefined,
  isPinned: undefined,
  togglePin: undefined,
  sendPoll: undefined,
} as const;

interface DialogWritingInput {
  readonly dialog: FoldedDialog;
  /** The first message of the thread in which the dialog continues. */
  readonly question: TimelineMessage | undefined;
  readonly main: Parameters<typeof useChannelWriting>[0];
  readonly first: FirstMessage;
  readonly isUnsure: boolean;
  readonly messages: readonly TimelineMessage[];
  readonly arrivals: ArrivalsByChannel;
}

type ToSend = Parameters<ConversationWriting['send']>;

/**
 * Sends each message to the thread of the message that it answers, or else to the thread in which the dialog continues.
 */
function useDialogWriting(input: DialogWritingInput): ConversationWriting | undefined {
  const { arrivals, dialog, first, isUnsure, main, messages } = input;
  const { formatMessage } = useAppIntl();
  const { me } = useCommunityPage();
  const inMain = useChannelWriting(main, NOT_TYPING, useChannelLimits(main).fileRefusal);
  const whenSure = useNextChange(isUnsure);
  /** The first message, while it is being sent. Messages that the user writes until it has arrived reply to it. */
  const begun = useRef<Promise<TimelineMessage>>(undefined);
  const hasQuestion = input.question !== undefined;
  useEffect(() => {
    if (hasQuestion) begun.current = undefined;
  }, [hasQuestion]);
  const sendNow = useSteady(async (...[text, tags, replyTo]: ToSend) => {
    const known = messages.find(({ id }) => id === replyTo?.id) ?? input.question;
    const question = known ?? (begun.current && (await begun.current.catch(() => undefined)));
    if (!question) {
      begun.current = first
        .begin(text, outgoingTags(tags, false))
        .then((ref) => firstMessageOf({ ...ref, author: me! }, messages));
      await begun.current;
      return;
    }
    const home = arrivals.get(messageChannelId(question)!)?.transport;
    if (!home?.sendThreadReply) throw new Error(formatMessage(MESSAGES.missingSource));
    return home.sendThreadReply(question, text, tags);
  });
  const send = useSteady((...message: ToSend) =>
    isUnsure ? whenSure().then(() => sendNow(...message)) : sendNow(...message),
  );
  if (!inMain) return undefined;
  return {
    ...inMain,
    draftScope: `dialog:${dialog.id}`,
    placeholder: formatMessage(MESSAGES.replyPlaceholder),
    shareAs: undefined,
    send,
  };
}

/**
 * Limits how long the user waits for a silent relay. If another member has started a thread too, the second one merely
 * becomes a branch.
 */
const MAX_WAIT_MS = 8_000;

/** Resolves when the value changes, when the screen closes, or after `MAX_WAIT_MS`. */
function useNextChange(value: boolean): () => Promise<void> {
  const waiting = useRef(new Set<() => void>());
  useEffect(() => {
    const all = waiting.current;
    return () => {
      for (const end of all) end();
      all.clear();
    };
  }, [value]);
  return () => Promise.race([sleep(MAX_WAIT_MS), new Promise<void>((end) => waiting.current.add(end))]);
}

/**
 * Marks the thread in which a dialog continues as read while the user looks at it, and returns where the messages begin
 * that are new in this visit. Branches have read marks of their own.
 */
function useReadMarks(
  threadId: string | undefined,
  messages: readonly TimelineMessage[],
  isLoading: boolean,
): string | undefined {
  const { me } = useCommunityPage();
  const { markRead } = useReadMarker();
  const readKey = tavrineThreadReadKey(threadId ?? '');
  const threadMessages = messages.filter((message) => threadRootOf(message) === threadId);
  const newestSecs = Math.max(0, ...threadMessages.map(({ created_at }) => created_at));
  useWhenSeen(`${readKey} ${newestSecs}`, () => {
    if (newestSecs) markRead(readKey, newestSecs);
  });
  const rows = threadMessages.map(({ created_at, id, pubkey }) => ({ id, createdAt: created_at, author: pubkey }));
  return useUnreadDividerId(readKey, isLoading ? [] : rows, me);
}

interface DialogHeaderProps {
  readonly dialog: FoldedDialog;
  readonly canChange: boolean;
}

function DialogHeader({ canChange, dialog }: DialogHeaderProps) {
  const { formatMessage } = useAppIntl();
  const { openPane } = useCommunityPage();
  const openDialog = useOpenPageDialog();
  const { copyLink } = useDialogLinks();
  const { nameOf, topics } = useTopics();
  usePageTitle(dialog.title);
  const isThere = (id: ChannelId) => topics.some((topic) => topic.id === id);
  return (
    <header className="flex flex-none items-start gap-2 border-b border-line px-3 py-2">
      <IconButton label={formatMessage(DIALOG_TEXTS.title)} onClick={() => openPane('dialogs')}>
        <ArrowLeft className="rtl:rotate-180" />
      </IconButton>
      <div className="min-w-0 flex-1 self-center">
        <h2 className="line-clamp-2 font-semibold wrap-anywhere">{dialog.title}</h2>
        <DialogChips topicNames={dialog.topicIds.filter(isThere).map(nameOf)} tags={dialog.tags} canShowAll />
      </div>
      <IconButton label={formatMessage(COMMON_MESSAGES.copyLink)} onClick={() => void copyLink(dialog.id)}>
        <Link />
      </IconButton>
      {canChange && (
        <IconButton
          label={formatMessage(DIALOG_TEXTS.edit)}
          onClick={() => openDialog({ kind: 'editDialog', dialogId: dialog.id, messages: [] })}
        >
          <Pencil />
        </IconButton>
      )}
    </header>
  );
}

interface StatusRowProps {
  readonly isBusy: boolean;
  readonly onRetry: () => void;
  readonly children: string;
}

function StatusRow({ children, isBusy, onRetry }: StatusRowProps) {
  const { formatMessage } = useAppIntl();
  return (
    <div role="status" className="flex flex-none items-center gap-2 border-b border-line px-4 py-2 text-sm">
      {isBusy && <Spinner className="size-4" />}
      <span className="min-w-0 flex-1">{children}</span>
      {!isBusy && (
        <Button size="small" icon={<RotateCw />} onClick={onRetry}>
          {formatMessage(COMMON_MESSAGES.retry)}
        </Button>
      )}
    </div>
  );
}
