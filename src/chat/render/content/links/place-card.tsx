'use no memo';

import { useContext, type ReactNode } from 'react';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import type { BlockToken } from '#src/chat/render/text/types.ts';
import { PlaceCardsContext } from '../../cards/place-cards.ts';
import { relayHoldOf } from '../relay-hold.ts';
import type { MediaView } from '../token-view.ts';

interface PlaceCardProps {
  readonly token:
    | Extract<BlockToken, { readonly type: 'self-chat-embed' }>
    | { readonly type: 'invite-embed'; readonly url: string };
  readonly link: ReactNode;
  readonly media: MediaView;
}

/** The card of a place, or the link to it where nobody knows such cards. */
export function PlaceCard({ token, link, media }: PlaceCardProps) {
  const cards = useContext(PlaceCardsContext);
  if (!cards) return link;
  const isInvite = token.type === 'invite-embed';
  return (
    <SeldomPart place={<div className={isInvite ? 'my-1 h-26' : 'my-1 h-16'}>{link}</div>}>
      {isInvite ? (
        <cards.Invite
          url={token.url}
          isRelayHeld={relayHoldOf(media)}
          isPictureHeld={(url) => media.holdReason(url) !== undefined}
        />
      ) : (
        <cards.Route {...token} />
      )}
    </SeldomPart>
  );
}
