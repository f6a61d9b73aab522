'use no memo';

import { useContext, type ReactNode } from 'react';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import type { BlockToken } from '#src/chat/render/text/types.ts';
import { type PlaceCards, PlaceCardsContext } from '../../cards/place-cards.ts';
import { relayHoldOf } from '../relay-hold.ts';
import type { MediaView } from '../token-view.ts';

type PlaceToken = Extract<
  BlockToken,
  { readonly type: 'self-chat-embed' | 'invite-embed' | 'velk-invite-embed' | 'group-invite-embed' }
>;

interface PlaceCardProps {
  readonly token: PlaceToken;
  readonly link: ReactNode;
  readonly media: MediaView;
}

/** The card for a community, group or similar, or its link if no such card is provided. */
export function PlaceCard({ token, link, media }: PlaceCardProps) {
  const cards = useContext(PlaceCardsContext);
  const card = cards && drawCard(cards, token, media);
  if (!card) return link;
  const isLow = token.type === 'self-chat-embed';
  return <SeldomPart place={<div className={isLow ? 'my-1 h-16' : 'my-1 h-26'}>{link}</div>}>{card}</SeldomPart>;
}

function drawCard({ Group, Invite, Route, Workspace }: PlaceCards, token: PlaceToken, media: MediaView): ReactNode {
  const holds = {
    isRelayHeld: relayHoldOf(media),
    isPictureHeld: (url: string) => media.holdReason(url) !== undefined,
  };
  switch (token.type) {
    case 'self-chat-embed':
      return <Route {...token} />;
    case 'invite-embed':
      return <Invite url={token.url} {...holds} />;
    case 'velk-invite-embed':
      return Workspace && <Workspace url={token.url} {...holds} />;
    case 'group-invite-embed':
      return Group && <Group group={token.group} {...holds} />;
  }
}
