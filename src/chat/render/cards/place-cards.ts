import { createContext, type ComponentType } from 'react';
import type { IsRelayHeld } from '#src/core/relay/waiting-guest.ts';
import type { AppRoute } from '#src/shell/routes/route-path.ts';

export interface InviteCardProps {
  readonly url: string;
  readonly isRelayHeld: IsRelayHeld;
  /** Whoever has made the invite names where its picture is. */
  readonly isPictureHeld: (url: string) => boolean;
}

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
}

/** Filled by the layout; without it such links stay links. */
export const PlaceCardsContext = createContext<PlaceCards | undefined>(undefined);
