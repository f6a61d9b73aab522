// Renders messages for tests, with people whose profiles are known and without a network.
import { onlineManager, QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { useState, type ReactNode } from 'react';
import { render } from 'vitest-browser-react';
import { setActivePubkey } from '#src/core/config/active-account.ts';
import type { AppConfig } from '#src/core/config/app-config.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { type AuthorProfile, authorQueryKey, type ProfileMetadata } from '#src/core/profiles/author-profile.ts';
import { useKnownAuthor } from '#src/core/profiles/use-author.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { NostrProvider } from '#src/core/relay/nostr-provider.tsx';
import { EventStoreProvider } from '#src/core/store/use-event-store.tsx';
import { loadPageWave } from '#src/shell/ui/parts/page-wave.ts';
import { ProfileHookContext } from '#src/shell/ui/people/people-context.ts';
import { SharedTooltip } from '#src/shell/ui/overlays/shared-tooltip.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

const keyOf = (digits: string) => digits.repeat(32) as Pubkey;

export const ADA = keyOf('ad');
export const MIRA = keyOf('a1');
export const JONAH = keyOf('b2');
export const LENA = keyOf('c3');
export const INES = keyOf('d4');

const NAMES: ReadonlyMap<Pubkey, string> = new Map([
  [ADA, 'Ada'],
  [MIRA, 'Mira'],
  [JONAH, 'Jonah'],
  [LENA, 'Lena'],
  [INES, 'Ines'],
]);

/** 09:20 on a past day, in Unix seconds. */
export const MORNING = new Date(2026, 4, 20, 9, 20).getTime() / 1000;

let count = 0;
export const messageBy = (pubkey: Pubkey, content: string, fields: Partial<TimelineMessage> = {}): TimelineMessage => ({
  id: (++count).toString(16).padStart(64, '0'),
  pubkey,
  created_at: MORNING,
  kind: 9,
  tags: [],
  content,
  ...fields,
});

export interface StageOptions {
  /** Defaults to Ada; `null` means that nobody is signed in. */
  readonly user?: Pubkey | null;
  readonly config?: Partial<AppConfig>;
  readonly profiles?: ReadonlyMap<Pubkey, ProfileMetadata>;
}

const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };

/** Renders the children with this file's people. `update` replaces what is rendered. */
export async function renderMessages(children: ReactNode, { user = ADA, config, profiles }: StageOptions = {}) {
  onlineManager.setOnline(false);
  setActivePubkey(user);
  const queryClient = new QueryClient();
  for (const [pubkey, name] of NAMES) {
    const profile: AuthorProfile = { metadata: { name, ...profiles?.get(pubkey) } };
    queryClient.setQueryData(authorQueryKey(pubkey), profile);
  }
  const signedIn = user ? ({ method: 'nsec', pubkey: user, signer: {} } as SignedInUser) : undefined;
  const currentUser = { users: signedIn ? [signedIn] : [], ...(signedIn && { user: signedIn }) };
  const settings = settingsOf(config);
  let show: (next: ReactNode) => void = () => {};
  function Stage() {
    const [shown, setShown] = useState(children);
    show = setShown;
    return shown;
  }
  loadPageWave();
  const screen = await render(
    <QueryClientProvider client={queryClient}>
      <AppContext value={settings}>
        <EventStoreProvider>
          <CurrentUserContext value={currentUser}>
            <NostrProvider relaySets={relaySets}>
              <ProfileHookContext value={useKnownAuthor}>
                <Stage />
                <SharedTooltip />
              </ProfileHookContext>
            </NostrProvider>
          </CurrentUserContext>
        </EventStoreProvider>
      </AppContext>
    </QueryClientProvider>,
  );
  return { screen, settings, update: (next: ReactNode) => show(next) };
}
