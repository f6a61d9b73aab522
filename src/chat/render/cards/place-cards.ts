import { createContext, type ComponentType } from 'react';
import type { IsRelayHeld } from '#src/core/relay/waiting-guest.ts';
import type { AppRoute } from '#src/shell/routes/route-path.ts';
import type { GroupAddress } from '../text/types.ts';

/** Whether content may load from hosts that only the message names. */
export interface PlaceHolds {
  readonly isRelayHeld: IsRelayHeld;
  /** The invite's author chooses the URL of its picture. */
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
  /** The link as it was written. */
  readonly url: string;
  readonly route: AppRoute;
  readonly path: string;
}

/**
 * Cards for links to communities, groups and the like. They are provided from outside because `chat` doesn't know these
 * features.
 */
export interface PlaceCards {
  readonly Invite: ComponentType<InviteCardProps>;
  readonly Route: ComponentType<RouteCardProps>;
  /** This and the next member are undefined if groups can't be opened. */
  readonly Group?: ComponentType<GroupCardProps>;
  readonly Workspace?: ComponentType<WorkspaceCardProps>;
}

/** Provided by the layout. Without it, such links remain plain links. */
export const PlaceCardsContext = createContext<PlaceCards | undefined>(undefined);
