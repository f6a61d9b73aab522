// Components that features outside of this folder add to its pages. The layout provides them.
import { createContext, useContext, type ReactNode } from 'react';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { LazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import type { RelayGroup } from './types.ts';

export interface GroupPartProps {
  readonly relayUrl: RelayUrl;
  readonly groupId: string;
  /** Undefined until the relay has described it. */
  readonly group: RelayGroup | undefined;
}

export interface ServerIdentityProps {
  readonly relayUrl: string;
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

export interface GroupParts {
  /** In the header of the open group: joins its call. Renders nothing if the group can't have one. */
  readonly VoiceButton?: LazyPart<GroupPartProps>;
  /** At the end of a group's row. */
  readonly RowMark?: LazyPart<GroupPartProps>;
  /** Below a group's row: the participants of its call. */
  readonly BelowRow?: LazyPart<GroupPartProps>;
  /** The dialog for the user's name on one server. */
  readonly ServerIdentity?: LazyPart<ServerIdentityProps>;
  /** Shown to users who aren't signed in. */
  readonly joinButton?: ReactNode;
}

export const GroupPartsContext = createContext<GroupParts>({});

export const useGroupParts = (): GroupParts => useContext(GroupPartsContext);
