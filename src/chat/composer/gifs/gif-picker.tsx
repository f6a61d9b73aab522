import { SearchX, Star, TriangleAlert } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { Gif } from '#src/personal/gifs/gif.ts';
import { useFavoriteGifs } from '#src/personal/gifs/use-favorite-gifs.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { SearchField } from '#src/shell/ui/inputs/search-field.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { useSearchFocus } from '../panels/use-search-focus.ts';
import { GifTile } from './gif-tile.tsx';
import { trackKlipyShare } from './klipy.ts';
import { planMasonry } from './plan-masonry.ts';
import { useColumnCount } from './use-column-count.ts';
import { useGifSearch } from './use-gif-search.ts';

const MESSAGES = messageDescriptorMap({
  search: { id: 'gifPicker.searchProvider', defaultMessage: 'Search {provider}' },
  poweredBy: { id: 'gifPicker.poweredBy', defaultMessage: 'Powered by {provider}' },
  favorites: { id: 'gifPicker.favorites', defaultMessage: 'Favorites' },
  favoriteCount: {
    id: 'gifPicker.favoriteCount',
    defaultMessage: '{count, plural, one {# favorite} other {# favorites}}',
  },
  results: { id: 'gifPicker.results', defaultMessage: 'Results' },
  trending: { id: 'gifPicker.trending', defaultMessage: 'Trending' },
  noFavorites: { id: 'gifPicker.noFavorites', defaultMessage: 'No favorite GIFs yet' },
  noFavoritesHint: { id: 'gifPicker.noFavoritesHint', defaultMessage: 'Tap the star on any GIF to save it here' },
  loadFailed: { id: 'gifPicker.loadFailed', defaultMessage: 'Failed to load GIFs' },
  pleaseTryAgain: { id: 'gifPicker.pleaseTryAgain', defaultMessage: 'Please try again' },
  noResults: { id: 'gifPicker.noResults', defaultMessage: 'No GIFs found' },
  noResultsHint: { id: 'gifPicker.noResultsHint', defaultMessage: 'Try a different search term' },
});

export interface GifPickerProps {
  readonly onSelect: (gif: Gif) => void;
}

/** GIFs from a web service, and the user's favourites. Nothing is requested before the picker is rendered. */
export function GifPicker({ onSelect }: GifPickerProps) {
  const { formatMessage } = useAppIntl();
  const search = useGifSearch();
  const { favorites, isFavorite, toggleFavorite } = useFavoriteGifs();
  const [showsFavorites, setShowsFavorites] = useState(false);
  const box = useSearchFocus(!showsFavorites);
  const columns = useColumnCount(box);

  const provider = { provider: search.serviceName };
  const masonry = (gifs: readonly Gif[]) => (
    <Columns>
      {planMasonry(gifs, columns).map((column) =>
        column.map((gif) => (
          <GifTile
            key={gif.id}
            gif={gif}
            isFavorite={isFavorite(gif.id)}
            onToggleFavorite={toggleFavorite}
            onSelect={(picked) => {
              void trackKlipyShare(picked.id);
              onSelect(picked);
            }}
          />
        )),
      )}
    </Columns>
  );
  const heading = showsFavorites
    ? favorites.length > 0
      ? formatMessage(MESSAGES.favoriteCount, { count: favorites.length })
      : formatMessage(MESSAGES.favorites)
    : formatMessage(search.isSearching ? MESSAGES.results : MESSAGES.trending);
  return (
    <div ref={box} className="flex h-[max(13.75rem,min(22.5rem,55dvh))] flex-col">
      <div className="flex items-center gap-1 p-2 pb-1">
        <SearchField
          value={search.typed}
          onChange={(text) => {
            setShowsFavorites(false);
            search.setTyped(text);
          }}
          placeholder={formatMessage(MESSAGES.search, provider)}
          hint={formatMessage(MESSAGES.poweredBy, provider)}
        />
        <IconButton
          label={formatMessage(MESSAGES.favorites)}
          aria-pressed={showsFavorites}
          onClick={() => setShowsFavorites(!showsFavorites)}
          className="size-9 touch:size-11"
        >
          <Star className={cn(showsFavorites && 'fill-current')} />
        </IconButton>
      </div>
      <h2 className="caps px-3 py-1 text-muted-foreground">{heading}</h2>
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto overscroll-contain px-2 pb-2">
        {showsFavorites ? (
          favorites.length > 0 ? (
            masonry(favorites)
          ) : (
            <Notice icon={<Star />} title={MESSAGES.noFavorites} hint={MESSAGES.noFavoritesHint} />
          )
        ) : search.isLoading ? (
          <Columns>
            {Array.from({ length: columns }, (_, column) =>
              PLACEHOLDER_HEIGHTS.map((__, at) => (
                <Skeleton
                  key={at}
                  className="flex-none rounded-md"
                  style={{ height: `${PLACEHOLDER_HEIGHTS[(at + column) % PLACEHOLDER_HEIGHTS.length]}px` }}
                />
              )),
            )}
          </Columns>
        ) : search.isError ? (
          <Notice icon={<TriangleAlert />} title={MESSAGES.loadFailed} hint={MESSAGES.pleaseTryAgain} />
        ) : search.results.length === 0 ? (
          <Notice icon={<SearchX />} title={MESSAGES.noResults} hint={MESSAGES.noResultsHint} />
        ) : (
          masonry(search.results)
        )}
      </div>
    </div>
  );
}

const PLACEHOLDER_HEIGHTS = [104, 66, 88, 74];

const Columns = ({ children }: { readonly children: readonly ReactNode[] }) => (
  <div className="flex gap-2">
    {children.map((column, at) => (
      <div key={at} className="flex min-w-0 flex-1 flex-col gap-2">
        {column}
      </div>
    ))}
  </div>
);

interface NoticeProps {
  readonly icon: ReactNode;
  readonly title: (typeof MESSAGES)[keyof typeof MESSAGES];
  readonly hint: (typeof MESSAGES)[keyof typeof MESSAGES];
}

function Notice({ icon, title, hint }: NoticeProps) {
  const { formatMessage } = useAppIntl();
  return (
    <div role="status" className="m-auto grid justify-items-center gap-1 p-4 text-center">
      <span aria-hidden className="mb-1 text-muted-foreground [&>.lucide]:size-6">
        {icon}
      </span>
      <p className="font-medium">{formatMessage(title)}</p>
      <p className="text-sm text-muted-foreground">{formatMessage(hint)}</p>
    </div>
  );
}
