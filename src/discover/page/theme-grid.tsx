import { CloudOff, Palette } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ThemeCard } from '#src/personal/themes/theme-card.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import type { DiscoverScope } from '#src/community/admin/listings/curation/use-discover-authors.ts';
import { ThemeCardSkeleton } from '../cards/card-skeletons.tsx';
import { CardGrid } from './card-grid.tsx';
import { RELAYS_ERROR } from './relays-error.ts';
import { useDiscoverThemes } from './use-discover-themes.ts';
import { useEndlessCards } from './use-endless-cards.tsx';

const MESSAGES = messageDescriptorMap({
  noMatch: { id: 'discoverPage.themes.noMatch', defaultMessage: 'No themes matched your search.' },
  empty: {
    id: 'discoverPage.themes.empty',
    defaultMessage: "No shared themes found. Publish one with New theme and it'll show up here.",
  },
});

const SKELETONS = 6;

export function ThemeGrid({ query, scope }: { readonly query: string; readonly scope: DiscoverScope }) {
  const { formatMessage } = useAppIntl();
  const { feed, isError, themes } = useDiscoverThemes(query, scope);
  const { drawn, end } = useEndlessCards(themes?.length ?? 0, feed);
  if (isError) return <EmptyState icon={<CloudOff />}>{formatMessage(RELAYS_ERROR)}</EmptyState>;
  if (!themes) {
    return (
      <CardGrid of="themes">
        {Array.from({ length: SKELETONS }, (_, index) => (
          <ThemeCardSkeleton key={index} />
        ))}
      </CardGrid>
    );
  }
  return (
    <>
      {themes.length === 0 ? (
        <EmptyState icon={<Palette />}>{formatMessage(query.trim() ? MESSAGES.noMatch : MESSAGES.empty)}</EmptyState>
      ) : (
        <CardGrid of="themes">
          {themes.slice(0, drawn).map((event) => (
            <ThemeCard key={event.id} event={event} />
          ))}
        </CardGrid>
      )}
      {end}
    </>
  );
}
