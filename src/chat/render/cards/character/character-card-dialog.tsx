import { Check, Copy, Download, IdCard } from 'lucide-react';
import { useState } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { CharacterBook, CharacterCard } from '#src/media/cards/parse-character-card.ts';
import { Lightbox } from '#src/media/lightbox/lightbox.tsx';
import { useMediaWithFallback } from '#src/media/sources/use-media-with-fallback.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '#src/shell/ui/overlays/dialog.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import type { ContentImageRef } from '#src/chat/render/text/types.ts';
import { PlainImage } from '#src/media/pictures/still-aware-image.tsx';
import { useCopyWithToast } from '../../quotes/use-copy-with-toast.ts';
import { FURTHER_SECTIONS, OPENING_SECTIONS, type CardSection } from './card-sections.ts';
import { CardText, highlightCardPlaceholders, shorten } from './card-text.tsx';
import { cleanCardText } from './clean-card-text.ts';
import { useCharacterCardDownload } from './use-character-card-download.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'characterCard.dialogTitle', defaultMessage: 'Character card: {name}' },
  v1: { id: 'characterCard.specV1', defaultMessage: 'Spec v1' },
  v2: { id: 'characterCard.specV2', defaultMessage: 'Spec v2' },
  v3: { id: 'characterCard.specV3', defaultMessage: 'Spec v3' },
  byCreator: { id: 'characterCard.byCreator', defaultMessage: 'by {creator}' },
  version: { id: 'characterCard.version', defaultMessage: 'version {version}' },
  viewArtwork: { id: 'characterCard.viewArtwork', defaultMessage: 'View artwork full size' },
  viewFullSize: { id: 'characterCard.viewFullSize', defaultMessage: 'View full size' },
  greetings: { id: 'characterCard.alternateGreetings', defaultMessage: 'Alternate greetings · {count}' },
  copyGreeting: { id: 'characterCard.copyGreeting', defaultMessage: 'Copy greeting {number}' },
  book: {
    id: 'characterCard.characterBook',
    defaultMessage: 'Character book · {count} {count, plural, one {entry} other {entries}}',
  },
  entryNumber: { id: 'characterCard.entryNumber', defaultMessage: 'Entry {number}' },
  disabled: { id: 'characterCard.disabled', defaultMessage: '(disabled)' },
  moreEntries: { id: 'characterCard.moreEntries', defaultMessage: '…and {count} more in the download.' },
  download: { id: 'characterCard.download', defaultMessage: 'Download card' },
  copyFailed: { id: 'characterCard.copyFailed', defaultMessage: "Couldn't copy" },
});

const BOOK_PREVIEW = 10;
const MAX_GREETINGS = 30;
const MAX_TAGS = 40;
const HEADING = 'text-sm font-semibold text-muted-foreground';

interface CharacterCardDialogProps {
  readonly card: CharacterCard;
  /** The image that contains the card. */
  readonly image: ContentImageRef;
  readonly onClose: () => void;
}

/** Shows a role-play character's card, with buttons to copy its texts and to save it. */
export function CharacterCardDialog({ card, image, onClose }: CharacterCardDialogProps) {
  const { formatMessage } = useAppIntl();
  const [hasLightbox, setHasLightbox] = useState(false);
  const { download, isBusy } = useCharacterCardDownload(card, image);
  const { alternate_greetings: greetings, character_book: book, character_version: version, name, spec, tags } = card;
  const creator = card.creator?.trim();
  const about = [
    formatMessage(MESSAGES[spec]),
    creator && formatMessage(MESSAGES.byCreator, { creator }),
    version && formatMessage(MESSAGES.version, { version }),
  ];
  const drawSection = (section: CardSection, index: number) => (
    <CharacterCardSection key={index} section={section} card={card} />
  );
  return (
    <>
      <Dialog open onOpenChange={(open) => !open && !hasLightbox && onClose()}>
        <DialogContent className="max-w-xl">
          <div className="flex items-center gap-3 pe-8">
            <IdCard aria-hidden className="size-6 flex-none text-primary" />
            <div className="min-w-0">
              <DialogTitle className="truncate" aria-label={formatMessage(MESSAGES.title, { name })}>
                {name}
              </DialogTitle>
              <DialogDescription className="truncate text-sm">{about.filter(Boolean).join(' · ')}</DialogDescription>
            </div>
          </div>
          <div className="-mx-1 mt-4 grid min-h-0 gap-4 overflow-y-auto px-1 max-h-[65dvh]">
            <CharacterCardArtwork image={image} onOpen={() => setHasLightbox(true)} />
            {tags.length > 0 && (
              <div className="flex flex-wrap gap-1.5">
                {tags.slice(0, MAX_TAGS).map((tag, index) => (
                  <Pill key={index}>
                    <span className="max-w-40 truncate">{tag}</span>
                  </Pill>
                ))}
              </div>
            )}
            {OPENING_SECTIONS.map(drawSection)}
            {greetings.length > 0 && (
              <section className="grid gap-2">
                <h3 className={HEADING}>{formatMessage(MESSAGES.greetings, { count: greetings.length })}</h3>
                <ol className="grid gap-2">
                  {greetings.slice(0, MAX_GREETINGS).map((greeting, index) => (
                    <li key={index} className="flex items-start gap-2 rounded-md border border-line bg-wash p-2.5">
                      <span className="num mt-0.5 text-sm text-muted-foreground">#{index + 1}</span>
                      <div className="max-h-60 min-w-0 flex-1 overflow-y-auto">
                        <CardText text={greeting} name={name} />
                      </div>
                      <CharacterCardCopyButton
                        text={greeting}
                        label={formatMessage(MESSAGES.copyGreeting, { number: index + 1 })}
                      />
                    </li>
                  ))}
                </ol>
                <MoreEntries count={greetings.length - MAX_GREETINGS} />
              </section>
            )}
            {FURTHER_SECTIONS.map(drawSection)}
            {book && book.entries.length > 0 && <CharacterBookPreview book={book} name={name} />}
          </div>
          <Button
            variant="primary"
            className="mt-4 w-full"
            icon={<Download className="size-4" />}
            busy={isBusy}
            onClick={download}
          >
            {formatMessage(MESSAGES.download)}
          </Button>
        </DialogContent>
      </Dialog>
      {hasLightbox && (
        <Lightbox
          media={[image]}
          currentIndex={0}
          onClose={() => setHasLightbox(false)}
          onNext={() => {}}
          onPrev={() => {}}
        />
      )}
    </>
  );
}

interface CharacterCardArtworkProps {
  readonly image: ContentImageRef;
  readonly onOpen: () => void;
}

function CharacterCardArtwork({ image, onOpen }: CharacterCardArtworkProps) {
  const { formatMessage } = useAppIntl();
  const { failed, onError, resolved } = useMediaWithFallback(image);
  const src = resolved.status === 'ready' && !failed ? resolved.src : undefined;
  if (!src) {
    return (
      <div className="grid h-64 place-items-center rounded-lg bg-wash text-muted-foreground">
        <IdCard aria-hidden className="size-12" />
      </div>
    );
  }
  return (
    <button
      type="button"
      aria-label={formatMessage(MESSAGES.viewArtwork)}
      data-tip={formatMessage(MESSAGES.viewFullSize)}
      className="h-64 overflow-hidden rounded-lg bg-wash -outline-offset-2"
      onClick={onOpen}
    >
      <PlainImage
        src={src}
        alt=""
        loading="lazy"
        decoding="async"
        draggable={false}
        className="size-full object-contain"
        onError={onError}
      />
    </button>
  );
}

function CharacterCardSection({ section, card }: { readonly section: CardSection; readonly card: CharacterCard }) {
  const { formatMessage } = useAppIntl();
  const text = section.textOf(card);
  if (!text || !cleanCardText(text, card.name)) return null;
  return (
    <section className="grid gap-1">
      <div className="flex items-center justify-between gap-2">
        <h3 className={HEADING}>{formatMessage(section.title)}</h3>
        <CharacterCardCopyButton text={text} label={formatMessage(section.copy)} />
      </div>
      <div className="max-h-60 overflow-y-auto rounded-md border border-line bg-wash p-2.5">
        <CardText text={text} name={card.name} />
      </div>
    </section>
  );
}

/** Copies the original text, for use in other apps. */
function CharacterCardCopyButton({ text, label }: { readonly text: string; readonly label: string }) {
  const { formatMessage } = useAppIntl();
  const { isCopied, copy } = useCopyWithToast(text, { failed: MESSAGES.copyFailed });
  const Icon = isCopied ? Check : Copy;
  return (
    <IconButton label={label} data-tip={formatMessage(COMMON_MESSAGES.copy)} onClick={copy}>
      <Icon className="size-4" />
    </IconButton>
  );
}

function CharacterBookPreview({ book: { entries }, name }: { readonly book: CharacterBook; readonly name: string }) {
  const { formatMessage } = useAppIntl();
  return (
    <section className="grid gap-2">
      <h3 className={HEADING}>{formatMessage(MESSAGES.book, { count: entries.length })}</h3>
      <ul className="grid gap-2">
        {entries.slice(0, BOOK_PREVIEW).map(({ content, enabled, keys, name: title }, index) => (
          <li key={index} className="wrap-anywhere">
            <div className="font-medium">
              {title || keys.join(', ') || formatMessage(MESSAGES.entryNumber, { number: index + 1 })}
              {!enabled && <span className="text-muted-foreground"> {formatMessage(MESSAGES.disabled)}</span>}
            </div>
            <div dir="auto" className="line-clamp-3 text-sm whitespace-pre-line text-muted-foreground">
              {highlightCardPlaceholders(shorten(cleanCardText(content, name)))}
            </div>
          </li>
        ))}
      </ul>
      <MoreEntries count={entries.length - BOOK_PREVIEW} />
    </section>
  );
}

function MoreEntries({ count }: { readonly count: number }) {
  const { formatMessage } = useAppIntl();
  if (count <= 0) return null;
  return <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.moreEntries, { count })}</p>;
}
