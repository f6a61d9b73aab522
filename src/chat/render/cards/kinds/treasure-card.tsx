import { Eye, EyeOff, MapPin, Package } from 'lucide-react';
import { useState } from 'react';
import type { Rumor } from '#src/core/contracts/events.ts';
import { sanitizeMediaUrl } from '#src/core/urls/sanitize-url.ts';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { tagNumber, tagValue, tagValues } from '#src/core/nostr/tags.ts';
import { AttachedMedia, UNKNOWN_SIZE } from '../../quotes/attached-media.tsx';
import { ChestIcon } from './kind-icons.tsx';
import { rot13 } from './rot13.ts';

const SHOW_HINT = { id: 'embeddedNote.treasure.showHint', defaultMessage: 'Show hint' };
const TREASURE_TYPES = new Map<string, MessageDescriptor>(
  Object.entries(
    messageDescriptorMap({
      traditional: { id: 'embeddedNote.treasure.type.traditional', defaultMessage: 'Traditional' },
      multi: { id: 'embeddedNote.treasure.type.multi', defaultMessage: 'Multi-cache' },
      mystery: { id: 'embeddedNote.treasure.type.mystery', defaultMessage: 'Mystery' },
    }),
  ),
);
const TREASURE_SIZES = new Map<string, MessageDescriptor>(
  Object.entries(
    messageDescriptorMap({
      micro: { id: 'embeddedNote.treasure.size.micro', defaultMessage: 'Micro' },
      small: { id: 'embeddedNote.treasure.size.small', defaultMessage: 'Small' },
      regular: { id: 'embeddedNote.treasure.size.regular', defaultMessage: 'Regular' },
      large: { id: 'embeddedNote.treasure.size.large', defaultMessage: 'Large' },
      other: { id: 'embeddedNote.treasure.size.other', defaultMessage: 'Other' },
    }),
  ),
);
/** Precise enough to show only the neighbourhood. */
const GEOHASH_CHARS = 5;
const MAX_PICTURES = 24;

/** A geocache: something hidden outdoors for others to find. */
export function TreasureCard({ event }: { readonly event: Rumor }) {
  const { formatMessage } = useAppIntl();
  const { tags } = event;
  const name = tagValue(tags, 'name');
  const named = (names: ReadonlyMap<string, MessageDescriptor>, value: string) => {
    const message = names.get(value);
    return message ? formatMessage(message) : value;
  };
  const geohash = tagValues(tags, 'g')
    .reduce((longest, value) => (value.length > longest.length ? value : longest), '')
    .slice(0, GEOHASH_CHARS);
  const hint = tagValue(tags, 'hint');
  const description = event.content.trim();
  const pictures = tagValues(tags, 'image')
    .flatMap((url) => sanitizeMediaUrl(url) ?? [])
    .slice(0, MAX_PICTURES);
  return (
    <div className="grid grid-cols-[minmax(0,1fr)] gap-2">
      {name && (
        <div className="flex items-center gap-2 font-semibold">
          <ChestIcon className="size-5 flex-none text-primary" />
          <span className="line-clamp-2 min-w-0 wrap-anywhere">{name}</span>
        </div>
      )}
      <div className="flex flex-wrap gap-1.5">
        <Pill>
          <span className="max-w-40 truncate">{named(TREASURE_TYPES, tagValue(tags, 't') || 'traditional')}</span>
        </Pill>
        <Pill>
          <Package aria-hidden className="size-3 stroke-2" />
          <span className="max-w-40 truncate">{named(TREASURE_SIZES, tagValue(tags, 'S') || 'other')}</span>
        </Pill>
        {geohash && (
          <Pill>
            <MapPin aria-hidden className="size-3 stroke-2" />
            {geohash}
          </Pill>
        )}
      </div>
      <div className="flex flex-wrap gap-x-5 gap-y-1">
        <DotRating letter="D" value={tagNumber(tags, 'D') || 1} />
        <DotRating letter="T" value={tagNumber(tags, 'T') || 1} />
      </div>
      {description && (
        <div dir="auto" className="line-clamp-4 wrap-anywhere whitespace-pre-line">
          {description}
        </div>
      )}
      {pictures.length > 0 && (
        <AttachedMedia
          event={event}
          tags={pictures.map((url) => ['imeta', `url ${url}`, 'm image/jpeg', UNKNOWN_SIZE])}
        />
      )}
      {hint && <Hint text={hint} />}
    </div>
  );
}

const DOTS = 5;

/** A rating from 1 to 5 for difficulty or terrain. */
const DotRating = ({ letter, value }: { readonly letter: string; readonly value: number }) => (
  <span className="flex items-center gap-1.5 text-sm">
    <span className="font-semibold text-muted-foreground">{letter}</span>
    <span aria-hidden className="flex gap-0.5">
      {Array.from({ length: DOTS }, (_, dot) => (
        <span key={dot} className={cn('size-2 rounded-full', dot < value ? 'bg-primary' : 'bg-wash-3')} />
      ))}
    </span>
    <span className="num">{value}</span>
  </span>
);

function Hint({ text }: { readonly text: string }) {
  const { formatMessage } = useAppIntl();
  const [isShown, setIsShown] = useState(false);
  const Icon = isShown ? EyeOff : Eye;
  return (
    <button
      type="button"
      aria-expanded={isShown}
      className="flex min-w-0 items-start gap-1.5 justify-self-start text-start text-sm text-muted-foreground hover:text-foreground touch:min-h-8"
      onClick={() => setIsShown(!isShown)}
    >
      <Icon aria-hidden className="mt-0.5 size-4 flex-none" />
      <span className="line-clamp-6 wrap-anywhere">{isShown ? rot13(text) : formatMessage(SHOW_HINT)}</span>
    </button>
  );
}
