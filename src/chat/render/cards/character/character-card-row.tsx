import { ChevronRight, IdCard } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useBlossomServers } from '#src/core/media/use-media-policy.ts';
import { useMediaSources } from '#src/core/media/use-source-fallback.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { knownCharacterCard, loadCharacterCard } from '#src/media/cards/load-character-card.ts';
import { whenNear } from '#src/media/pictures/when-near.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { useIsVelkMediaUrl } from '#src/shell/ui/people/velk-media.ts';
import { QUOTE_SKIP } from '#src/chat/timeline/dom-attributes.ts';
import { characterTarget, rememberCardHeight, type CardPlace } from '#src/chat/render/quotes/card-place.ts';
import type { ContentImageRef } from '#src/chat/render/text/types.ts';

const MESSAGES = messageDescriptorMap({
  embed: { id: 'characterCard.embed', defaultMessage: 'Character card' },
  embedByCreator: { id: 'characterCard.embedByCreator', defaultMessage: 'Character card · by {creator}' },
  view: { id: 'characterCard.view', defaultMessage: 'View character card: {name}' },
});

const CharacterCardDialog = lazyPart(
  'elsewhere',
  async () => (await import('./character-card-dialog.tsx')).CharacterCardDialog,
);

const NEAR_PX = 600;

export interface CharacterCardRowProps {
  readonly image: ContentImageRef;
  readonly isOpen: boolean;
  readonly onOpenChange: (isOpen: boolean) => void;
  /** Called if the image contains a card. Pressing the image then opens the character. */
  readonly onFound: () => void;
  /** The size and margins of the row from last time, until the image has been read. */
  readonly place: CardPlace;
}

/** Shown below an image that contains a role-play character. Renders nothing for other images. */
export function CharacterCardRow({ image, isOpen, onOpenChange, onFound, place }: CharacterCardRowProps) {
  const { formatMessage } = useAppIntl();
  const placeRef = useRef<HTMLSpanElement>(null);
  const { encryption, fallbacks, url } = image;
  const [card, setCard] = useState(() => knownCharacterCard(url, encryption));
  const { sources } = useMediaSources(url, fallbacks);
  const servers = useBlossomServers();
  const isReadable = !useIsVelkMediaUrl(url);
  const places = sources.join('\n');
  const serverNames = servers.join('\n');

  useEffect(() => {
    const element = placeRef.current;
    if (card) onFound();
    if (!element || !isReadable || !places) return undefined;
    let isGone = false;
    const read = async () => {
      const picture = { sources: places.split('\n'), servers: serverNames.split('\n').filter(Boolean), encryption };
      const found = await loadCharacterCard(url, picture);
      if (isGone || !found) return;
      setCard(found);
      onFound();
    };
    const stop = whenNear(element, NEAR_PX, () => void read());
    return () => {
      isGone = true;
      stop();
    };
    // eslint-disable-next-line react-hooks/exhaustive-deps -- the key and nonce stand for the encryption, and who hears of it may change
  }, [url, encryption?.key, encryption?.nonce, isReadable, places, serverNames]);

  if (!card) return <span ref={placeRef} {...place} />;
  const { name } = card;
  const creator = card.creator?.trim();
  return (
    <>
      <button
        ref={rememberCardHeight(characterTarget(url))}
        type="button"
        {...{ [QUOTE_SKIP]: '' }}
        aria-label={formatMessage(MESSAGES.view, { name })}
        className="my-1 flex w-80 max-w-full items-center gap-2.5 rounded-lg border border-line bg-card px-3 py-2 text-start text-ui whitespace-normal hover:bg-wash"
        onClick={(event) => {
          event.stopPropagation();
          onOpenChange(true);
        }}
      >
        <IdCard aria-hidden className="size-5 flex-none text-primary" />
        <span className="min-w-0 flex-1">
          <bdi className="block truncate font-semibold">{name}</bdi>
          <span className="block truncate text-sm text-muted-foreground">
            {creator ? formatMessage(MESSAGES.embedByCreator, { creator }) : formatMessage(MESSAGES.embed)}
          </span>
        </span>
        <ChevronRight aria-hidden className="size-4 flex-none text-muted-foreground rtl:-scale-x-100" />
      </button>
      {isOpen && (
        <AskedPart onFailure={() => onOpenChange(false)}>
          <CharacterCardDialog card={card} image={image} onClose={() => onOpenChange(false)} />
        </AskedPart>
      )}
    </>
  );
}
