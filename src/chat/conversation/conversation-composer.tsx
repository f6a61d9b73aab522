import { memo, Suspense, useLayoutEffect, useRef, useState } from 'react';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import { lazyPart } from '#src/shell/ui/lazy-part.tsx';
import type { ChatComposerProps } from '../composer/chat-composer.tsx';

/** People read first. Its place is kept meanwhile. */
export const ChatComposer = lazyPart(
  'reading',
  async () => (await import('../composer/chat-composer.tsx')).ChatComposer,
);
export const ComposerPlace = () => <div className="composer-box h-11 touch:h-13" />;

type Handler =
  | 'canSend'
  | 'onCancelReply'
  | 'onEditLast'
  | 'onJumpToReply'
  | 'onSlashAction'
  | 'onTyping'
  | 'sendOverride';
type Handlers = Pick<ChatComposerProps, Handler>;

export interface ConversationComposerProps extends Omit<ChatComposerProps, Handler | 'autoFocus' | 'onSent'> {
  readonly handlers: Handlers;
}

/** The composer below the list. Messages arrive, and it doesn't draw for them. */
export function ConversationComposer({ handlers, ...props }: ConversationComposerProps) {
  return <SteadyComposer {...props} {...useSteadyHandlers(handlers)} />;
}

const SteadyComposer = memo(function SteadyComposer(props: ChatComposerProps) {
  const isTouch = useIsCoarsePointer();
  return (
    <Suspense fallback={<ComposerPlace />}>
      <ChatComposer
        {...props}
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- people come to a conversation to write; a phone would bring up its keyboard
        autoFocus={!isTouch}
      />
    </Suspense>
  );
});

/** The same functions from one draw to the next, each calling the newest of its name. */
function useSteadyHandlers(handlers: Handlers): Handlers {
  const newest = useRef(handlers);
  useLayoutEffect(() => void (newest.current = handlers));
  const [steady] = useState((): Required<Omit<Handlers, 'onSlashAction'>> => ({
    canSend: () => newest.current.canSend?.(),
    onCancelReply: () => newest.current.onCancelReply?.(),
    onEditLast: () => newest.current.onEditLast?.() ?? false,
    onJumpToReply: (id) => newest.current.onJumpToReply?.(id),
    onTyping: () => newest.current.onTyping?.(),
    sendOverride: (content, tags) => newest.current.sendOverride(content, tags),
  }));
  // Whether commands are carried out depends on whether there is one.
  return { ...steady, onSlashAction: handlers.onSlashAction };
}
