import type { ReactNode } from 'react';
import type { ChatScope } from '#src/chat/timeline/room/chat-scope.ts';
import type { MiniAppSync } from '../types.ts';
import { useChannelAppSync } from './use-channel-app-sync.ts';
import { useDmAppSync } from './use-dm-app-sync.ts';
import { useGroupAppSync } from './use-group-app-sync.ts';

interface SyncProps<Scope extends ChatScope = ChatScope> {
  readonly scope: Scope;
  /** Everyone who opens the same session shares its state. */
  readonly sessionId: string;
  readonly children: (sync: MiniAppSync) => ReactNode;
}
type ScopeOf<Kind extends ChatScope['kind']> = ChatScope & { readonly kind: Kind };

/** Synchronises an app through its conversation, in a different way for each kind. */
export function AppSync({ scope, ...props }: SyncProps) {
  switch (scope.kind) {
    case 'tavrine':
      return <ChannelAppSync scope={scope} {...props} />;
    case 'dm':
      return <DmAppSync scope={scope} {...props} />;
    case 'nip29':
      return <GroupAppSync scope={scope} {...props} />;
  }
}

const ChannelAppSync = ({ children, scope, sessionId }: SyncProps<ScopeOf<'tavrine'>>) =>
  children(useChannelAppSync(scope, sessionId));
const DmAppSync = ({ children, scope, sessionId }: SyncProps<ScopeOf<'dm'>>) =>
  children(useDmAppSync(scope, sessionId));
const GroupAppSync = ({ children, scope, sessionId }: SyncProps<ScopeOf<'nip29'>>) =>
  children(useGroupAppSync(scope, sessionId));
