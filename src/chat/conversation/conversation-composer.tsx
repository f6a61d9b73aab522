'use no memo';

import { memo, Suspense } from 'react';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import type { ChatComposerProps } from '../composer/chat-composer.tsx';

/** Loaded after the messages, because people read first. Its space is reserved. */
export const ChatComposer = lazyPart(
  'reading',
  async () => (await import('../composer/chat-composer.tsx')).ChatComposer,
);
export const ComposerPlace = () => <div className="composer-box h-11 touch:h-13" />;

/** The composer below the list. Its props keep their identity, so that it doesn't render when messages arrive. */
export const ConversationComposer = memo(function ConversationComposer(props: ChatComposerProps) {
  const isTouch = useIsCoarsePointer();
  const { autoFocus = !isTouch } = props;
  return (
    <Suspense fallback={<ComposerPlace />}>
      <ChatComposer
        {...props}
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- people come to a conversation to write; a phone brings up its keyboard only for those who have said so
        autoFocus={autoFocus}
      />
    </Suspense>
  );
});
