import { linkPreviewUrl } from '#src/core/config/build-config.ts';
import type { MessageToken } from '#src/chat/render/text/types.ts';
import { LoadPreviewsButton } from '../content/pictures/held-media-placeholder.tsx';
import { parsePlayerLink } from '../link-cards/players.ts';
import { isSiteAsked } from '../link-cards/use-rich-embed.ts';

interface HeldPreviewsProps {
  /** Those whose cards wait for the reader. */
  readonly tokens: readonly MessageToken[];
  readonly onLoad: () => void;
}

/** The button that loads them; missing when they are links to pages of which nobody can tell anything. */
export const HeldPreviews = ({ onLoad, tokens }: HeldPreviewsProps) =>
  tokens.some((token) => token.type !== 'link-embed' || hasCard(token.url)) && <LoadPreviewsButton onLoad={onLoad} />;

const hasCard = (url: string): boolean =>
  linkPreviewUrl(url) !== undefined || parsePlayerLink(url) !== undefined || isSiteAsked(url);
