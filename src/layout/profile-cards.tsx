import { useQueryClient } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { lazyModule } from '#src/core/waves.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import {
  ProfileCardAheadContext,
  type ProfileCardBodyProps,
  ProfileCardContext,
} from '#src/shell/ui/people/profile-preview-card.tsx';

const ProfileCard = lazyPart('page', async () => (await import('#src/settings/profile/profile-card.tsx')).ProfileCard);
const drawProfileCard = (props: ProfileCardBodyProps) => <ProfileCard {...props} />;
const loadProfileTheme = lazyModule('page', () => import('#src/settings/profile/data/profile-theme.ts'));

/** Provides the profile cards, and loads the data that they need before they open. */
export function ProfileCards({ children }: { readonly children: ReactNode }) {
  const queryClient = useQueryClient();
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const fetchAhead = (pubkey: string) =>
    void loadProfileTheme.ahead().then(
      ({ prefetchProfileTheme }) => prefetchProfileTheme(queryClient, { nostr, eventStore }, pubkey),
      () => {}, // The card loads it again.
    );
  return (
    <ProfileCardContext value={drawProfileCard}>
      <ProfileCardAheadContext value={fetchAhead}>{children}</ProfileCardAheadContext>
    </ProfileCardContext>
  );
}
