import { createContext, type ComponentType } from 'react';
import type { IsRelayHeld } from '#src/core/relay/waiting-guest.ts';
import type { AppRoute } from '#src/shell/routes/route-path.ts';
import type { GroupAddress } from '../text/types.ts';

/** What waits because only the message names it. */
export interface PlaceHolds {
  readonly isRelayHeld: IsRelayHeld;
  /** Whoever has made the invite names where its picture is. */
  readonly isPictureHeld: (url: string) => boolean;
}

export interface InviteCardProps extends PlaceHolds {
  readonly url: string;
}

export interface GroupCardProps extends PlaceHolds {
  readonly group: GroupAddress;
}

export type WorkspaceCardProps = InviteCardProps;

export interface RouteCardProps {
  /** As it was written. */
  readonly url: string;
  readonly route: AppRoute;
  readonly path: string;
}

/** Cards of places that messages know nothing of. */
export interface PlaceCards {
  readonly Invite: ComponentType<InviteCardProps>;
  readonly Route: ComponentType<RouteCardProps>;
  /** Missing like the next one where nobody can open groups. */
  readonly Group?: ComponentType<GroupCardProps>;
  readonly Workspace?: ComponentType<WorkspaceCardProps>;
}

/** Filled by the layout; without it such links stay links. */
export const PlaceCardsContext = createContext<PlaceCards | undefined>(undefined);
