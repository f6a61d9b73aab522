import { linkPreviewUrl } from '#src/core/config/build-config.ts';
import type { MessageToken } from '#src/chat/render/text/types.ts';
import { LoadPreviewsButton } from '../content/pictures/held-media-placeholder.tsx';
import { parsePlayerLink } from '../link-cards/players.ts';
import { isSiteAsked } from '../link-cards/use-rich-embed.ts';

interface HeldPreviewsProps {
  /** Tokens whose previews aren't loaded automatically. */
  readonly tokens: readonly MessageToken[];
  readonly onLoad: () => void;
}

/** The button that loads a message's previews. Hidden if there is no source for any of them. */
export const HeldPreviews = ({ onLoad, tokens }: HeldPreviewsProps) =>
  tokens.some((token) => token.type !== 'link-embed' || hasCard(token.url)) && <LoadPreviewsButton onLoad={onLoad} />;

const hasCard = (url: string): boolean =>
  linkPreviewUrl(url) !== undefined || parsePlayerLink(url) !== undefined || isSiteAsked(url);
