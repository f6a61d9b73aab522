import { Sparkles, Trophy } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import type { Rumor } from '#src/core/contracts/events.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Lightbox } from '#src/media/lightbox/lightbox.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { tagValue, tagValues } from '#src/core/nostr/tags.ts';
import { PicturePlace, useLoadablePicture } from '../../quotes/event-picture.tsx';
import { parseDeckCardTag, scryfallCardImageUrl, type DeckCardEntry } from './deck-entry.ts';
import { CardsIcon } from './kind-icons.tsx';

const MESSAGES = messageDescriptorMap({
  commanders: {
    id: 'embeddedNote.deck.commanders',
    defaultMessage: '{count, plural, one {Commander:} other {Commanders:}}',
  },
  companion: { id: 'embeddedNote.deck.companion', defaultMessage: 'Companion:' },
  cards: { id: 'embeddedNote.deck.cards', defaultMessage: '{count, plural, other {# cards}}' },
  sideboardCount: { id: 'embeddedNote.deck.sideboardCount', defaultMessage: '{count, plural, other {# sideboard}}' },
  decklist: { id: 'embeddedNote.deck.decklist', defaultMessage: 'Decklist' },
  visualSpoiler: { id: 'embeddedNote.deck.visualSpoiler', defaultMessage: 'Visual spoiler' },
  visual: { id: 'embeddedNote.deck.visual', defaultMessage: 'Visual' },
  list: { id: 'embeddedNote.deck.list', defaultMessage: 'List' },
  sideboard: { id: 'embeddedNote.deck.sideboard', defaultMessage: 'Sideboard' },
});

const DECK_FORMATS = new Map(
  Object.entries({
    standard: 'Standard',
    modern: 'Modern',
    commander: 'Commander',
    legacy: 'Legacy',
    vintage: 'Vintage',
    pioneer: 'Pioneer',
    pauper: 'Pauper',
    cedh: 'cEDH',
    limited: 'Limited',
    draft: 'Draft',
    sealed: 'Sealed',
    brawl: 'Brawl',
    historic: 'Historic',
    explorer: 'Explorer',
    alchemy: 'Alchemy',
    timeless: 'Timeless',
  }),
);
const DECK_ARCHETYPES = new Map(
  Object.entries({
    aggro: 'Aggro',
    midrange: 'Midrange',
    control: 'Control',
    combo: 'Combo',
    tempo: 'Tempo',
    ramp: 'Ramp',
    tribal: 'Tribal',
    burn: 'Burn',
    mill: 'Mill',
    stax: 'Stax',
    tokens: 'Tokens',
    reanimator: 'Reanimator',
    voltron: 'Voltron',
    aristocrats: 'Aristocrats',
  }),
);
/** The alternative text for images of untitled decks. */
const DECK_LABEL = { id: 'embeddedNote.kind.magicDeck', defaultMessage: 'Magic deck' };
const MAX_TOPICS = 12;

/** A deck of playing cards with its contents. */
export function DeckCard({ event }: { readonly event: Rumor }) {
  const { formatMessage } = useAppIntl();
  const { tags } = event;
  const title = tagValue(tags, 'title');
  const banner = useLoadablePicture(event, tagValue(tags, 'banner'));
  const commanders = tagValues(tags, 'C');
  const companion = tagValue(tags, 'S');
  const entriesOf = (name: string) => tags.flatMap((tag) => (tag[0] === name ? (parseDeckCardTag(tag) ?? []) : []));
  const [main, sideboard] = [entriesOf('c'), entriesOf('b')];
  const [mainCount, sideboardCount] = [countCards(main), countCards(sideboard)];
  return (
    <div className="grid grid-cols-[minmax(0,1fr)] gap-2">
      {banner && <PicturePlace src={banner} alt={title ?? formatMessage(DECK_LABEL)} />}
      {title && (
        <div className="flex items-center gap-2 font-semibold">
          <CardsIcon className="size-5 flex-none text-primary" />
          <span className="line-clamp-2 min-w-0 wrap-anywhere">{title}</span>
        </div>
      )}
      {(commanders.length > 0 || companion) && (
        <div className="grid gap-0.5 wrap-anywhere">
          {commanders.length > 0 && (
            <NamedLine name={formatMessage(MESSAGES.commanders, { count: commanders.length })}>
              {commanders.slice(0, MAX_TOPICS).join(' & ')}
            </NamedLine>
          )}
          {companion && <NamedLine name={formatMessage(MESSAGES.companion)}>{companion}</NamedLine>}
        </div>
      )}
      <div className="flex flex-wrap gap-1.5">
        <Topics words={tagValues(tags, 't').slice(0, MAX_TOPICS)} />
        {mainCount > 0 && (
          <Pill>
            <CardsIcon className="size-3" />
            {formatMessage(MESSAGES.cards, { count: mainCount })}
          </Pill>
        )}
        {sideboardCount > 0 && <Pill>{formatMessage(MESSAGES.sideboardCount, { count: sideboardCount })}</Pill>}
      </div>
      {main.length > 0 && <DeckList main={main} sideboard={sideboard} />}
    </div>
  );
}

const countCards = (entries: readonly DeckCardEntry[]): number =>
  entries.reduce((count, { quantity }) => count + quantity, 0);

const NamedLine = ({ name, children }: { readonly name: string; readonly children: ReactNode }) => (
  <div className="line-clamp-2">
    <span className="text-muted-foreground">{name}</span> <bdi>{children}</bdi>
  </div>
);

/** The format comes first, then the archetype, then other topics. */
function Topics({ words }: { readonly words: readonly string[] }) {
  const rank = (word: string) => (DECK_FORMATS.has(word) ? 0 : DECK_ARCHETYPES.has(word) ? 1 : 2);
  return words
    .toSorted((a, b) => rank(a) - rank(b))
    .map((word, index) => {
      const format = DECK_FORMATS.get(word);
      return (
        <Pill key={index} data-tip={word} className={format ? 'bg-primary text-primary-foreground' : undefined}>
          {format && <Trophy aria-hidden className="size-3 stroke-2" />}
          <span className="max-w-40 truncate">{format ?? DECK_ARCHETYPES.get(word) ?? word}</span>
        </Pill>
      );
    });
}

/** More than is visible without scrolling. The others render when the user scrolls. */
const FIRST_ENTRIES = 24;

interface DeckListProps {
  readonly main: readonly DeckCardEntry[];
  readonly sideboard: readonly DeckCardEntry[];
}

function DeckList({ main, sideboard }: DeckListProps) {
  const { formatMessage } = useAppIntl();
  const [hasPictures, setHasPictures] = useState(false);
  const [isWhole, setIsWhole] = useState(false);
  const [opened, setOpened] = useState<number>();
  const entries = [...main, ...sideboard];
  const showAll = () => setIsWhole(true);
  const draw = (from: number, to: number) => {
    const shown = entries.slice(from, isWhole ? to : Math.min(to, FIRST_ENTRIES));
    const Entry = hasPictures ? DeckTile : DeckRow;
    return (
      <ul className={hasPictures ? 'grid grid-cols-4 gap-1.5' : undefined}>
        {shown.map((entry, index) => (
          <li key={index}>
            <Entry entry={entry} onOpen={() => setOpened(from + index)} />
          </li>
        ))}
      </ul>
    );
  };
  return (
    <div className="overflow-hidden rounded-md border border-line">
      <div className="flex items-center justify-between gap-2 border-b border-line bg-wash px-2.5 py-1">
        <span className="text-sm font-semibold">
          {formatMessage(hasPictures ? MESSAGES.visualSpoiler : MESSAGES.decklist)}
        </span>
        <Button
          size="small"
          variant="ghost"
          className="-me-2.5 touch:-me-3.5"
          onClick={() => setHasPictures(!hasPictures)}
        >
          {formatMessage(hasPictures ? MESSAGES.list : MESSAGES.visual)}
        </Button>
      </div>
      <div
        className={hasPictures ? 'max-h-100 overflow-y-auto p-1.5' : 'max-h-60 overflow-y-auto p-1'}
        onScroll={showAll}
        onFocus={showAll}
      >
        {draw(0, main.length)}
        {sideboard.length > 0 && (isWhole || main.length < FIRST_ENTRIES) && (
          <>
            <div className="mt-1.5 mb-1 border-t border-line px-1.5 pt-1.5 text-xs font-semibold text-muted-foreground">
              {formatMessage(MESSAGES.sideboard)}
            </div>
            {draw(main.length, entries.length)}
          </>
        )}
      </div>
      {opened !== undefined && (
        <Lightbox
          media={entries.map((entry) => ({
            url: scryfallCardImageUrl(entry, 'large'),
            mime: 'image/jpeg',
            alt: entry.name,
          }))}
          currentIndex={opened}
          onClose={() => setOpened(undefined)}
          onNext={() => setOpened(opened + 1)}
          onPrev={() => setOpened(opened - 1)}
        />
      )}
    </div>
  );
}

interface DeckEntryProps {
  readonly entry: DeckCardEntry;
  readonly onOpen: () => void;
}

const DeckRow = ({ entry: { name, quantity, setId, foil }, onOpen }: DeckEntryProps) => (
  <button
    type="button"
    className="flex w-full items-center gap-2 rounded-sm px-1.5 py-0.5 text-start -outline-offset-2 hover:bg-wash touch:min-h-8"
    onClick={onOpen}
  >
    <span className="num w-7 flex-none text-muted-foreground">{quantity}x</span>
    <bdi className={foil ? 'min-w-0 truncate font-medium text-primary' : 'min-w-0 truncate'}>{name}</bdi>
    {foil && <Sparkles aria-hidden className="size-3 flex-none stroke-2 text-primary" />}
    {setId && (
      <span className="ms-auto max-w-16 flex-none truncate text-xs text-muted-foreground uppercase">{setId}</span>
    )}
  </button>
);

function DeckTile({ entry, onOpen }: DeckEntryProps) {
  const { name, quantity, foil } = entry;
  const [isMissing, setIsMissing] = useState(false);
  return (
    <button
      type="button"
      className="relative grid aspect-5/7 w-full place-items-center overflow-hidden rounded-md bg-wash-2 text-xs -outline-offset-2"
      onClick={onOpen}
    >
      {isMissing ? (
        <span className="line-clamp-3 p-1 wrap-anywhere">{name}</span>
      ) : (
        <img
          src={scryfallCardImageUrl(entry)}
          alt={name}
          loading="lazy"
          referrerPolicy="no-referrer"
          className="absolute inset-0 size-full object-cover"
          onError={() => setIsMissing(true)}
        />
      )}
      {foil && <span className="absolute inset-0 bg-linear-120 from-transparent via-white/25 to-transparent" />}
      {quantity > 1 && (
        <span className="num absolute end-1 top-1 rounded-full bg-black/75 px-1.5 font-semibold text-white">
          x{quantity}
        </span>
      )}
    </button>
  );
}
