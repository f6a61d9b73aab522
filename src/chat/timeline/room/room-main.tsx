import { useState, type ReactNode } from 'react';
import { SwipeRailPane, type SwipeRailPaneProps } from '#src/shell/gestures/swipe-rail-pane.tsx';
import { ChatScopeContext, sameRoomScope, type ChatScope } from './chat-scope.ts';

export interface RoomMainProps {
  /** The list that the room covers on phones. */
  readonly reveal: Omit<SwipeRailPaneProps, 'children'>;
  /** Undefined while no conversation is open. */
  readonly scope: ChatScope | undefined;
  readonly children: ReactNode;
}

/** The main column of a page with conversations. Provides the open conversation to everything inside. */
export function RoomMain({ children, reveal, scope }: RoomMainProps) {
  const [known, setKnown] = useState(scope);
  const isSame = sameRoomScope(known, scope);
  if (!isSame) setKnown(scope);
  return (
    <SwipeRailPane {...reveal}>
      <main className="flex min-w-0 flex-1 flex-col bg-background pt-[env(safe-area-inset-top)]">
        <ChatScopeContext value={isSame ? known : scope}>{children}</ChatScopeContext>
      </main>
    </SwipeRailPane>
  );
}
