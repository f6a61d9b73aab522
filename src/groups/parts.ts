// What features that stand after this folder add to its pages. The layout fills it.
import { createContext, useContext, type ReactNode } from 'react';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { LazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import type { RelayGroup } from './types.ts';

export interface GroupPartProps {
  readonly relayUrl: RelayUrl;
  readonly groupId: string;
  /** Missing until the relay has described it. */
  readonly group: RelayGroup | undefined;
}

export interface ServerIdentityProps {
  readonly relayUrl: string;
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

export interface GroupParts {
  /** In the header of the open group: joins its call. It draws nothing where there can be none. */
  readonly VoiceButton?: LazyPart<GroupPartProps>;
  /** At the end of a group's row. */
  readonly RowMark?: LazyPart<GroupPartProps>;
  /** Below a group's row: who is in its call. */
  readonly BelowRow?: LazyPart<GroupPartProps>;
  /** What somebody is called on one server. */
  readonly ServerIdentity?: LazyPart<ServerIdentityProps>;
  /** For whoever is not signed in. */
  readonly joinButton?: ReactNode;
}

export const GroupPartsContext = createContext<GroupParts>({});

export const useGroupParts = (): GroupParts => useContext(GroupPartsContext);
