'use no memo';

import { Pin } from 'lucide-react';
import { memo, useContext, useState } from 'react';
import { useUserBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { ChatImageMenuContext } from '#src/media/menu/chat-image-menu.ts';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { sendOnEnterFor } from '#src/chat/render/text/send-on-enter.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { EVENT_ID, SELECTABLE_MESSAGE } from '../dom-attributes.ts';
import { parseQuoteTag } from '../list/quotes/quote-tag.ts';
import { MessageSelectionContext } from '../list/selection/message-selection.ts';
import { QuoteSelectionArea } from '../list/selection/quote-selection-area.tsx';
import { useSelectTextMode } from '../list/selection/use-select-text-mode.ts';
import { BannedUserTombstone } from './lazy-tombstones.ts';
import { bridgedLabelOf } from './bridge-label.ts';
import type { MessageTools } from './menu/use-message-actions.tsx';
import { useMessageMenus } from './menu/use-message-menus.ts';
import { MessageBody } from './message-body.tsx';
import { hasFooter, MessageFooter } from './message-footer.tsx';
import { QuoteContext } from './reply-line.tsx';
import { MessageRow } from './row/message-row.tsx';
import type { ChatMessageProps } from './types.ts';

const HoverBar = lazyPart('page', async () => (await import('./menu/hover-bar.tsx')).HoverBar);
const MessageMenus = lazyPart('page', async () => (await import('./menu/message-menus.tsx')).MessageMenus);
const DeleteDialog = lazyPart('page', async () => (await import('./menu/delete-dialog.tsx')).DeleteDialog);
const SelectionCheckbox = lazyPart('page', async () => (await import('./selection-checkbox.tsx')).SelectionCheckbox);
const MessageEditBox = lazyPart('page', async () => (await import('./edit/message-edit-box.tsx')).MessageEditBox);

/** Chat messages, comments and polls. */
const SELECTABLE_KINDS = [9, 1111, 1068];
const SWIPE_MODES = ['swipe', 'both'];
const DOUBLE_TAP_MODES = ['doubleTap', 'both'];

/** One message of any conversation, with all its actions. */
export const ChatMessage = memo(function ChatMessage(props: ChatMessageProps) {
  const { event, continuation = false, isPinned = false } = props;
  const isBlocked = useUserBlockedPredicate();
  if (!isBlocked(event.pubkey)) return <VisibleMessage {...props} />;
  return (
    <MessageRow
      pubkey={event.pubkey}
      createdAt={event.created_at}
      continuation={continuation && !isPinned}
      containerProps={{ [EVENT_ID]: event.id }}
    >
      <SeldomPart place={<span className="inline-block h-4.5" />}>
        <BannedUserTombstone />
      </SeldomPart>
    </MessageRow>
  );
});

function VisibleMessage(props: ChatMessageProps) {
  const { event, canWrite = false, sendStatus, isEditing = false, isPinned = false, heading, replyContext } = props;
  const { onReply, onDelete } = props;
  const { user } = useContext(CurrentUserContext);
  const { messageHoverActions, replyGestures, sendOnEnter } = useSettings([
    'messageHoverActions',
    'replyGestures',
    'sendOnEnter',
  ]);
  const isTouch = useIsCoarsePointer();
  const selection = useContext(MessageSelectionContext);
  const selectText = useSelectTextMode();
  const { opened, openSheet, show, stage, forget, mouseHandlers } = useMessageMenus(props);
  const [isDeleting, setIsDeleting] = useState(false);

  const isSelecting = selection.active && SELECTABLE_KINDS.includes(event.kind);
  const isSelected = isSelecting && selection.selected.has(event.id);
  const isFailed = sendStatus === 'failed';
  const mentionsMe = mentionsUser(props, user?.pubkey);
  const quote = parseQuoteTag(event.tags);
  const tools: MessageTools = {
    isTouch,
    isSelecting,
    startSelectText: selectText.start,
    askToDelete: () => setIsDeleting(true),
  };

  const hasGestures = isTouch && !selectText.active;
  const replyByGesture = hasGestures && canWrite && onReply && (() => onReply(event));
  const gestures = {
    onSwipeReply: (SWIPE_MODES.includes(replyGestures) && replyByGesture) || undefined,
    onDoubleTapReply: (DOUBLE_TAP_MODES.includes(replyGestures) && !isEditing && replyByGesture) || undefined,
    onLongPress: hasGestures && !isEditing ? () => openSheet() : undefined,
  };

  return (
    <ChatImageMenuContext value={{ isTouch, openSheet, stage }}>
      <MessageRow
        pubkey={event.pubkey}
        identityOverride={props.identityOverride}
        createdAt={event.created_at}
        expiresAt={expirationOf(event.tags)}
        pending={sendStatus === 'pending'}
        edited={!isEditing && event.tags.some(([name]) => name === 'edited')}
        proxy={bridgedLabelOf(event.tags)}
        nameBadge={
          <>
            {props.nameBadge}
            {isPinned && <Pin aria-hidden className="size-3 self-center stroke-2 text-muted-foreground" />}
          </>
        }
        continuation={props.continuation && !replyContext && !heading && !isEditing && !isPinned && !mentionsMe}
        {...gestures}
        actions={!isSelecting && !isTouch && messageHoverActions && <HoverBar message={props} tools={tools} />}
        leading={
          isSelecting && (
            <SeldomPart place={<span className="me-3 size-5 flex-none" />}>
              <SelectionCheckbox label={selection.label} isSelected={isSelected} />
            </SeldomPart>
          )
        }
        beforeBody={quote ? <QuoteContext value={quote}>{replyContext}</QuoteContext> : replyContext}
        containerProps={{
          ...(!isTouch && mouseHandlers),
          [EVENT_ID]: event.id,
          ...(isSelecting && { [SELECTABLE_MESSAGE]: '' }),
          ...(opened?.surface === 'sheet' && { 'data-active': '' }),
        }}
        className={cn(
          isSelecting && 'touch-surface select-none',
          isFailed && 'hatch **:data-quote-source:text-muted-foreground',
          mentionsMe && 'shadow-[inset_2px_0_hsl(var(--primary))]',
          groundOf(isSelected || selectText.active, mentionsMe, isPinned || !!opened?.surface),
        )}
        afterBody={hasFooter(props) && <MessageFooter {...props} />}
      >
        {heading}
        <QuoteSelectionArea
          event={event}
          onReply={canWrite && !isEditing && !isSelecting ? onReply : undefined}
          selectable={!isTouch || selectText.active}
          touch={isTouch}
          onQuoted={selectText.stop}
          bodyRef={selectText.bodyRef}
        >
          {isEditing ? (
            <AskedPart place={<MessageBody {...props} />} onFailure={props.onEditCancel}>
              <MessageEditBox
                id={event.id}
                content={event.content}
                initialText={props.editText}
                tags={event.tags}
                sendOnEnter={sendOnEnterFor(sendOnEnter, isTouch)}
                onSubmit={(text) => props.onEditSubmit?.(event, text)}
                onCancel={() => props.onEditCancel?.()}
              />
            </AskedPart>
          ) : (
            <MessageBody {...props} />
          )}
        </QuoteSelectionArea>
      </MessageRow>
      {opened && (
        <AskedPart onFailure={forget}>
          <MessageMenus message={props} tools={tools} opened={opened} onShow={show} />
        </AskedPart>
      )}
      {isDeleting && (
        <AskedPart onFailure={() => setIsDeleting(false)}>
          <DeleteDialog
            onCancel={() => setIsDeleting(false)}
            onConfirm={() => {
              setIsDeleting(false);
              onDelete?.(event);
            }}
          />
        </AskedPart>
      )}
    </ChatImageMenuContext>
  );
}

/** A row can have several states at once; the most important one determines its background. */
function groundOf(isChosen: boolean, mentionsMe: boolean, isMarked: boolean): string | false {
  if (isChosen) return 'bg-primary/14 hover:bg-primary/14!';
  return mentionsMe ? 'bg-primary/7 hover:bg-primary/10!' : isMarked && 'bg-wash';
}

function mentionsUser(
  { event, mentionHighlight = true, everyoneMention = false }: ChatMessageProps,
  pubkey: string | undefined,
): boolean {
  if (!mentionHighlight || !pubkey || event.pubkey === pubkey) return false;
  return everyoneMention || event.tags.some(([name, person]) => name === 'p' && person === pubkey);
}
