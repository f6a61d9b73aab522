import type { PreviewToken } from '#src/chat/render/text/types.ts';
import type { MediaView } from '../content/token-view.ts';
import { PlayerEmbed } from '../link-cards/player-embed.tsx';
import { parsePlayerLink } from '../link-cards/players.ts';
import { RichLinkCard } from '../link-cards/rich-link-card.tsx';
import { NaddrEmbedCard, NeventEmbedCard } from '../quotes/quoted-event-embed.tsx';

interface PreviewCardProps {
  readonly token: PreviewToken;
  /** The message's author. */
  readonly author: string;
  readonly media: MediaView;
}

/** A preview of a link's target, fetched from its source. */
export function PreviewCard({ token, author, media }: PreviewCardProps) {
  if (token.type === 'link-embed') {
    const player = parsePlayerLink(token.url);
    if (player) return <PlayerEmbed url={token.url} link={player} media={media} />;
    return <RichLinkCard url={token.url} media={media} />;
  }
  if (token.type === 'naddr-embed') return <NaddrEmbedCard {...token} media={media} />;
  return <NeventEmbedCard {...token} authorHint={token.author} fallbackAuthor={author} media={media} />;
}
