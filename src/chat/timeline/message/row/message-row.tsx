'use no memo';

import { Reply } from 'lucide-react';
import { memo, useId, useState, type ComponentProps, type PointerEvent, type ReactNode } from 'react';
import { formatClockTime, formatDateTime, formatMessageTime, toIsoTimestamp } from '#src/core/time-format.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { EXPIRES_AT, MESSAGE_TEXT, MESSAGE_ACTIONS } from '../../dom-attributes.ts';
import { useToday } from '../../list/dividers/use-today.ts';
import type { BridgedLabel, DisplayIdentity } from '../types.ts';
import { EditedMark } from './edited-mark.tsx';
import type { MeshActions } from './mesh-profile-preview.tsx';
import { MessageAuthor } from './message-author.tsx';
import './message-row.css';
import { AUTHOR_LINE, AVATAR } from './name-look.ts';
import { whenPointerRests } from './pointer-rest.ts';
import { joinTabOrder, noteRowFocus, onRowKeyDown } from './row-focus.ts';
import { useDoubleTap } from './use-double-tap.ts';
import { useLongPress } from '#src/media/menu/use-long-press.ts';
import { useSwipeReply } from './use-swipe-reply.ts';

const DisappearsInBadge = lazyPart('page', async () => (await import('./disappears-in.tsx')).DisappearsInBadge);
const MessagePeer = lazyPart('page', async () => (await import('./message-peer.tsx')).MessagePeer);
const ProxyPill = lazyPart('page', async () => (await import('./proxy-pill.tsx')).ProxyPill);

type RowAttributes = Omit<ComponentProps<'article'>, 'children' | 'ref'> & {
  readonly [attribute: `data-${string}`]: string | boolean | undefined;
};

export interface MessageRowProps {
  readonly pubkey: string;
  /** Shown instead of a profile. */
  readonly identityOverride?: DisplayIdentity | undefined;
  readonly meshActions?: MeshActions | undefined;
  /** Unix seconds, as is `expiresAt`. */
  readonly createdAt: number;
  readonly expiresAt?: number | undefined;
  readonly children: ReactNode;
  /** The message is still being sent. */
  readonly pending?: boolean;
  readonly edited?: boolean;
  readonly proxy?: BridgedLabel | undefined;
  readonly nameBadge?: ReactNode;
  /**
   * Buttons that appear while the pointer or focus is on the row. They are only mounted, and if necessary loaded, when
   * that first happens.
   */
  readonly actions?: ReactNode;
  readonly leading?: ReactNode;
  readonly beforeBody?: ReactNode;
  readonly afterBody?: ReactNode;
  /** The row continues the group above, without avatar and name. */
  readonly continuation?: boolean;
  readonly className?: string;
  /** Handlers of gestures replace pointer, click and context menu handlers given here. */
  readonly containerProps?: RowAttributes;
  readonly onSwipeReply?: (() => void) | undefined;
  readonly onDoubleTapReply?: (() => void) | undefined;
  readonly onLongPress?: (() => void) | undefined;
}

/** The frame of one message: author, time and actions. It doesn't depend on the content. */
export const MessageRow = memo(function MessageRow(props: MessageRowProps) {
  const { continuation = false, pending = false, edited = false, containerProps, onSwipeReply, onLongPress } = props;
  const id = useId();
  const [wasEntered, setWasEntered] = useState(false);
  const swipe = useSwipeReply(onSwipeReply);
  const doubleTap = useDoubleTap(props.onDoubleTapReply);
  const longPress = useLongPress(onLongPress);
  const gestures = {
    ...longPress,
    onPointerDown: (event: PointerEvent) => {
      longPress.onPointerDown(event);
      doubleTap.onPointerDown(event);
    },
    onPointerUp: (event: PointerEvent) => {
      longPress.onPointerUp(event);
      doubleTap.onPointerUp(event);
    },
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- what they do has a button as well
    <article
      tabIndex={-1}
      aria-labelledby={['by', 're', 'text', 'edit', 'more'].map((part) => id + part).join(' ')}
      aria-busy={pending || undefined}
      {...{ [EXPIRES_AT]: props.expiresAt }}
      {...containerProps}
      {...(onSwipeReply && swipe.touchHandlers)}
      {...((onLongPress || props.onDoubleTapReply) && gestures)}
      ref={joinTabOrder}
      onKeyDown={onRowKeyDown}
      onPointerEnter={(event) => {
        if (event.pointerType !== 'touch') whenPointerRests(event.currentTarget, () => setWasEntered(true));
        containerProps?.onPointerEnter?.(event);
      }}
      onFocusCapture={(event) => {
        setWasEntered(true);
        if (event.currentTarget.contains(event.target)) noteRowFocus(event.currentTarget);
        containerProps?.onFocusCapture?.(event);
      }}
      className={cn(
        'message-row group/message relative flex py-0.5 pr-6 pl-4 text-base -outline-offset-2 hover:bg-wash touch:text-[1rem] swipes:px-3',
        !continuation && 'mt-3',
        // Only the actions extend beyond a row. Until they are mounted, containment lets the browser scroll without
        // repainting rows.
        !wasEntered && '[contain:content]',
        pending && 'animate-[ostrel-pulse_1.6s_var(--ease-draw)_infinite]',
        onLongPress && 'select-none [-webkit-touch-callout:none]',
        onSwipeReply && 'touch-list overflow-x-clip',
        containerProps?.className,
        props.className,
      )}
    >
      {swipe.offset > 0 && (
        <Reply aria-hidden className="absolute inset-e-4 top-1/2 -mt-2.5 size-5" style={{ opacity: swipe.progress }} />
      )}
      {props.leading}
      <div
        className={cn(
          'grid min-w-0 flex-1 grid-cols-[2.25rem_minmax(0,1fr)] gap-x-3',
          onSwipeReply && !swipe.dragging && 'transition-transform duration-250 ease-out',
        )}
        style={swipe.offset > 0 ? { transform: `translateX(${-swipe.offset}px)` } : undefined}
      >
        {props.beforeBody && (
          <div id={`${id}re`} className="col-span-2 min-w-0">
            {props.beforeBody}
          </div>
        )}
        {continuation ? (
          <GutterTime {...props} id={`${id}by`} isReached={wasEntered} />
        ) : (
          <AuthorLine {...props} id={`${id}by`} />
        )}
        {props.actions && wasEntered && (
          <SeldomPart>
            <div {...{ [MESSAGE_ACTIONS]: '' }} className={cn('message-actions', continuation ? '-top-4' : '-top-5')}>
              <div className="lift">
                <div className="cut frame flex bg-popover p-0.5">{props.actions}</div>
              </div>
            </div>
          </SeldomPart>
        )}
        <div id={`${id}text`} {...{ [MESSAGE_TEXT]: '' }} className={COLUMN}>
          {props.children}
        </div>
        {continuation && edited && (
          <div id={`${id}edit`} className={COLUMN}>
            <EditedMark />
          </div>
        )}
        {props.afterBody && (
          <div id={`${id}more`} className={COLUMN}>
            {props.afterBody}
          </div>
        )}
      </div>
    </article>
  );
});

const COLUMN = 'col-start-2 min-w-0';

interface WhoAndWhenProps extends MessageRowProps {
  readonly id: string;
}

interface GutterTimeProps extends WhoAndWhenProps {
  /** The pointer or focus has been on the row. */
  readonly isReached: boolean;
}

/** Shows the time while the row is hovered. For keyboard users, screen readers also read the author's name. */
function GutterTime({ pubkey, identityOverride, createdAt, id, isReached }: GutterTimeProps) {
  // Renders again when the language changes, because the time's format depends on it.
  useAppIntl();
  return (
    // Long times extend into the margin on the left, not towards the text.
    <span id={id} className="flex justify-end">
      {isReached && (
        <span className="sr-only">{identityOverride ? identityOverride.name : <UserName pubkey={pubkey} />}</span>
      )}
      <Time
        seconds={createdAt}
        // Changing the colour only causes a repaint, which matters because many rows pass under the pointer while
        // scrolling.
        className="text-2xs leading-5.5 whitespace-nowrap not-group-hover/message:text-transparent"
      >
        {formatClockTime(createdAt)}
      </Time>
    </span>
  );
}

function AuthorLine({ id, ...props }: WhoAndWhenProps) {
  const { pubkey, identityOverride, meshActions, createdAt, expiresAt, edited } = props;
  const today = useToday();
  const parts = {
    id,
    badges: (
      <>
        {props.proxy && (
          <SeldomPart place={<span className="pill max-w-40 self-center truncate">{props.proxy.label}</span>}>
            <ProxyPill proxy={props.proxy} />
          </SeldomPart>
        )}
        {props.nameBadge}
      </>
    ),
    children: (
      <>
        <Time seconds={createdAt} className="flex-none text-xs">
          {formatMessageTime(createdAt, today)}
        </Time>
        {edited && <EditedMark />}
        {expiresAt !== undefined && (
          <SeldomPart place={<span className="size-3 flex-none" />}>
            <DisappearsInBadge createdAt={createdAt} expiresAt={expiresAt} />
          </SeldomPart>
        )}
      </>
    ),
  };
  if (!identityOverride) return <MessageAuthor {...parts} pubkey={pubkey} />;
  const place = (
    <>
      <span className={AVATAR} />
      <div id={id} className={AUTHOR_LINE}>
        <span className="name truncate">{identityOverride.name}</span>
        {parts.children}
      </div>
    </>
  );
  return (
    <SeldomPart place={place}>
      <MessagePeer {...parts} identity={identityOverride} mesh={meshActions} />
    </SeldomPart>
  );
}

interface TimeProps {
  readonly seconds: number;
  readonly className: string;
  readonly children: string;
}

const Time = ({ seconds, className, children }: TimeProps) => (
  <time
    dateTime={toIsoTimestamp(seconds)}
    data-tip={formatDateTime(seconds)}
    className={cn('num text-muted-foreground', className)}
  >
    {children}
  </time>
);
