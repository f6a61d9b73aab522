import { useContext, useRef, type ReactNode, type Ref } from 'react';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { buildRouteBasePath } from '#src/shell/routes/route-functions.ts';
import type { AppRoute } from '#src/shell/routes/route-path.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import type { NewPoll, ReplyTarget, TimelineHandle, TimelineMessage } from '../timeline/fold/types.ts';
import { MessageTimeline } from '../timeline/list/message-timeline.tsx';
import { useChatEditing } from '../timeline/message/edit/use-chat-editing.ts';
import { ComposerAnchorProvider } from '../timeline/message/menu/composer-anchor.ts';
import { MessageExtraActionsContext } from '../timeline/message/menu/extra-actions.ts';
import { EVENT_ID } from '../timeline/dom-attributes.ts';
import { useTimelineControls } from '../timeline/panels/use-timeline-controls.ts';
import { ConversationComposer } from './conversation-composer.tsx';
import { ConversationMessage, type ConversationMessageProps } from './conversation-message.tsx';
import { isOutOfReach } from './is-out-of-reach.ts';
import type { ConversationProps, ConversationWriting } from './types.ts';
import { rememberShareTarget } from './remember-share-target.ts';
import { useAnswering } from './use-answering.ts';
import { useMessageProps } from './use-message-props.ts';
import { useSteady } from './use-steady.ts';
import { useZapDialog } from './use-zap-dialog.tsx';

const ConversationUpkeep = lazyPart('page', async () => (await import('./conversation-upkeep.tsx')).ConversationUpkeep);

/** For a list that renders the messages itself. */
export interface ConversationList {
  /** All props of a `ConversationMessage` except its position among the others. */
  readonly messageProps: (message: TimelineMessage) => ConversationMessageProps;
  readonly handle: Ref<TimelineHandle>;
  /** For composers among the messages. `undefined` if no message can be edited. */
  readonly onEditLast?: (() => boolean) | undefined;
}

export interface ConversationColumnProps extends Omit<ConversationProps, 'room' | 'threads'> {
  /** Used for links to the messages, unless `permalink` is set. */
  readonly room: AppRoute | undefined;
  readonly permalink?: AppRoute | undefined;
  /** The message to which the composer replies at first. */
  readonly initialReply?: ReplyTarget | undefined;
  readonly onOpenThread?: ((message: TimelineMessage) => void) | undefined;
  /** Replaces the scrolling timeline. */
  readonly renderList?: ((list: ConversationList) => ReactNode) | undefined;
  /** Whether another element covers the column. */
  readonly isCovered?: boolean;
  readonly className?: string;
}

const NOWHERE: ConversationWriting = { groupId: '', send: async () => {} };

/** The list of messages with all actions, and a composer. Used for a whole conversation and for a thread. */
export function ConversationColumn(props: ConversationColumnProps) {
  const { aroundMessage, id, insteadOfComposer, renderMessage, transport, writing = NOWHERE } = props;
  const isWritten = props.writing !== undefined && !insteadOfComposer;
  const { canAnswer = true, send: hand, shareAs, ...composing } = writing;
  const { hasMore, isLoading, loadOlder, messages } = transport;
  const { user } = useContext(CurrentUserContext);
  const pageActions = useContext(MessageExtraActionsContext);
  const composer = useRef<HTMLElement>(null);
  const known = new Map((props.allMessages ?? messages).map((message) => [message.id, message]));

  const controls = useTimelineControls({ ...props.focus, messages, isLoading, hasMore, loadOlder, resetKey: id });
  const { clearMessageFocus, jumpToMessage, timelineRef } = controls;
  const editing = useChatEditing({
    edit: (message, text) => transport.editMessage?.(message, text),
    messages,
    self: user?.pubkey,
    isPending: (messageId) => transport.sendStatusFor?.(messageId) !== undefined,
    // If the message is already rendered, its editor scrolls into view itself.
    reveal: (messageId) => {
      if (!document.querySelector(`[${EVENT_ID}="${messageId}"]`)) timelineRef.current?.scrollToMessage(messageId);
    },
  });
  const { answer, answerNothing, replyTo, send } = useAnswering({
    id,
    initialReply: props.initialReply,
    send: hand,
    // Users who reply from further up want to see their reply.
    onSend: () => timelineRef.current?.pinToBottom(),
    onSent: () => {
      clearMessageFocus();
      if (user && props.room) void rememberShareTarget(user.pubkey, props.room, shareAs);
    },
  });
  const answered = replyTo && (known.get(replyTo.id) ?? (isOutOfReach(replyTo, transport) ? replyTo : undefined));
  const zapping = useZapDialog(transport);
  const messageProps = useMessageProps({
    transport,
    known,
    room: props.room,
    permalink: props.permalink ?? props.room,
    messageExtras: props.messageExtras,
    controls,
    editing,
    answer: isWritten && canAnswer ? answer : undefined,
    onOpenThread: props.onOpenThread,
    onZap: zapping.onZap,
  });
  const canSend = useSteady(() => writing.canSend?.() ?? transport.canSend?.());
  const onLeave = useSteady(writing.onLeave);
  const onTyping = useSteady(writing.onTyping);
  const onSlashAction = useSteady(writing.onSlashAction);
  const recentAuthors = useSteady(() => [...new Set(messages.map(({ pubkey }) => pubkey).toReversed())]);
  const sendPoll = useSteady(
    transport.sendPoll &&
      (async (poll: NewPoll) => {
        timelineRef.current?.pinToBottom();
        await transport.sendPoll?.(poll);
      }),
  );

  // A thread belongs to its chat, and only whole chats can be share targets.
  const isWhole = props.room && !('threadRoot' in props.room && props.room.threadRoot);
  const shareRoute = props.room && isWhole ? buildRouteBasePath(props.room) : undefined;

  const onEditLast = transport.canWrite && transport.editMessage ? editing.editLast : undefined;

  return (
    <MessageExtraActionsContext value={props.messageActions ?? pageActions}>
      <ComposerAnchorProvider value={composer}>
        <div inert={props.isCovered} className={cn('flex min-h-0 min-w-0 flex-1 flex-col', props.className)}>
          <LaterPart>
            <ConversationUpkeep key={id} room={props.room} transport={transport} messageExtras={props.messageExtras} />
          </LaterPart>
          {props.header}
          <div className="relative flex min-h-0 flex-1 flex-col">
            <div inert={Boolean(props.found)} className="contents">
              {props.renderList ? (
                <OwnList {...{ messageProps, onEditLast }} handle={timelineRef} render={props.renderList} />
              ) : (
                <MessageTimeline
                  key={id}
                  transport={transport}
                  entries={props.entries}
                  newDividerId={props.newDividerId}
                  syncing={props.syncing}
                  syncFailed={props.syncFailed}
                  emptyState={props.emptyState}
                  beginning={props.beginning}
                  handleRef={timelineRef}
                  renderMessage={(message, followsOn) => {
                    const around = aroundMessage?.(message);
                    const continuation = followsOn && !around?.beginsGroup;
                    const row = renderMessage?.(message, continuation, () => messageProps(message)) ?? (
                      <ConversationMessage {...messageProps(message)} continuation={continuation} />
                    );
                    return around ? around.draw(row) : row;
                  }}
                />
              )}
              {props.typing}
              {props.aboveComposer}
              {insteadOfComposer}
              {isWritten && (
                <ConversationComposer
                  {...composing}
                  sealed={transport.isRumor}
                  canMentionEveryone={transport.canMentionEveryone}
                  mentionRoles={transport.mentionRoles}
                  canSend={canSend}
                  sendOverride={send}
                  replyTo={replyTo && { ...replyTo, content: answered?.content ?? '' }}
                  onCancelReply={answerNothing}
                  onJumpToReply={jumpToMessage}
                  onEditLast={onEditLast}
                  onLeave={onLeave}
                  onTyping={onTyping}
                  onSlashAction={onSlashAction}
                  recentAuthors={recentAuthors}
                  sendPoll={sendPoll}
                  shareRoute={shareRoute}
                />
              )}
            </div>
            {zapping.dialog}
            {props.found && <div className="absolute inset-0 z-10 flex flex-col bg-background">{props.found}</div>}
          </div>
        </div>
      </ComposerAnchorProvider>
    </MessageExtraActionsContext>
  );
}

interface OwnListProps extends ConversationList {
  readonly render: (list: ConversationList) => ReactNode;
}

const OwnList = ({ render, ...list }: OwnListProps) => render(list);
