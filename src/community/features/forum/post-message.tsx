import { useState } from 'react';
import { useSetting } from '#src/core/config/use-setting.ts';
import { formatDateTime, toIsoTimestamp } from '#src/core/time-format.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { ProfilePreviewCard } from '#src/shell/ui/people/profile-preview-card.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { ChatImageMenuContext } from '#src/media/menu/chat-image-menu.ts';
import { ChatContent } from '#src/chat/render/content/chat-content.tsx';
import { sendOnEnterFor } from '#src/chat/render/text/send-on-enter.ts';
import { EVENT_ID, MESSAGE_TEXT } from '#src/chat/timeline/dom-attributes.ts';
import { QuoteSelectionArea } from '#src/chat/timeline/list/selection/quote-selection-area.tsx';
import { useSelectTextMode } from '#src/chat/timeline/list/selection/use-select-text-mode.ts';
import { MessageEditBox } from '#src/chat/timeline/message/edit/message-edit-box.tsx';
import { DeleteDialog } from '#src/chat/timeline/message/menu/delete-dialog.tsx';
import { HoverBar } from '#src/chat/timeline/message/menu/hover-bar.tsx';
import { MessageMenus } from '#src/chat/timeline/message/menu/message-menus.tsx';
import { useMessageMenus } from '#src/chat/timeline/message/menu/use-message-menus.ts';
import { MessageFooter } from '#src/chat/timeline/message/message-footer.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { EditedMark } from '#src/chat/timeline/message/row/edited-mark.tsx';
import { onRowKeyDown } from '#src/chat/timeline/message/row/row-focus.ts';
import { PersonMark } from '#src/chat/timeline/message/row/person-mark.tsx';
import type { ChatMessageProps } from '#src/chat/timeline/message/types.ts';

/** A post at the top of its page. It looks more like an article than a message, and its actions are always visible. */
export function PostMessage(props: ChatMessageProps) {
  const { canWrite = false, event, isEditing = false, onDelete, onReply, sendStatus } = props;
  const { created_at: createdAt, id, pubkey, tags } = event;
  const isTouch = useIsCoarsePointer();
  const sendOnEnter = useSetting('sendOnEnter');
  const selectText = useSelectTextMode();
  const { forget, mouseHandlers, opened, openSheet, show, stage } = useMessageMenus(props);
  const [isDeleting, setIsDeleting] = useState(false);
  const tools = {
    isTouch,
    isSelecting: false,
    startSelectText: selectText.start,
    askToDelete: () => setIsDeleting(true),
  };
  return (
    <ChatImageMenuContext value={{ isTouch, openSheet, stage }}>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the arrow keys lead from post to post */}
      <article
        {...{ [EVENT_ID]: id }}
        {...(!isTouch && mouseHandlers)}
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- a stop of its own, as the comments have one of theirs
        tabIndex={0}
        onKeyDown={onRowKeyDown}
        aria-busy={sendStatus === 'pending'}
        className="px-4 outline-none swipes:px-3"
      >
        <header className="flex items-center gap-3 py-3">
          <ProfilePreviewCard pubkey={pubkey}>
            <button type="button" tabIndex={-1} aria-hidden className="flex-none">
              <PersonAvatar pubkey={pubkey} className="size-11" />
            </button>
          </ProfilePreviewCard>
          <div className="min-w-0">
            <div className="flex min-w-0 items-center gap-2">
              <ProfilePreviewCard pubkey={pubkey}>
                <button type="button" className="name min-w-0 truncate underline-offset-3 hover:underline">
                  <UserName pubkey={pubkey} />
                </button>
              </ProfilePreviewCard>
              <PersonMark pubkey={pubkey} />
            </div>
            <div className="flex items-baseline gap-2 text-sm text-muted-foreground">
              <PostTime seconds={createdAt} />
              {!isEditing && tags.some(([name]) => name === 'edited') && <EditedMark />}
            </div>
          </div>
        </header>
        {props.heading}
        <div {...{ [MESSAGE_TEXT]: '' }} className="max-w-[44rem] text-[1rem]/6.5">
          <QuoteSelectionArea
            event={event}
            onReply={canWrite && !isEditing ? onReply : undefined}
            selectable={!isTouch || selectText.active}
            touch={isTouch}
            onQuoted={selectText.stop}
            bodyRef={selectText.bodyRef}
          >
            {isEditing ? (
              <MessageEditBox
                id={id}
                content={event.content}
                initialText={props.editText}
                tags={tags}
                sendOnEnter={sendOnEnterFor(sendOnEnter, isTouch)}
                onSubmit={(text) => props.onEditSubmit?.(event, text)}
                onCancel={() => props.onEditCancel?.()}
              />
            ) : (
              <ChatContent event={event} everyoneMention={props.everyoneMention ?? false} isWhole />
            )}
          </QuoteSelectionArea>
        </div>
        <MessageFooter {...props} replyCount={0} />
        {!isEditing && (
          <div className="-ms-1.5 flex items-center pt-1 touch:*:size-11">
            <HoverBar message={props} tools={tools} />
          </div>
        )}
      </article>
      {opened && (
        <AskedPart onFailure={forget}>
          <MessageMenus message={props} tools={tools} opened={opened} onShow={show} />
        </AskedPart>
      )}
      {isDeleting && (
        <DeleteDialog
          onCancel={() => setIsDeleting(false)}
          onConfirm={() => {
            setIsDeleting(false);
            onDelete?.(event);
          }}
        />
      )}
    </ChatImageMenuContext>
  );
}

function PostTime({ seconds }: { readonly seconds: number }) {
  'use no memo'; // The compiler would keep the time in the previous language.
  useAppIntl();
  return <time dateTime={toIsoTimestamp(seconds)}>{formatDateTime(seconds)}</time>;
}
