// The theme of a user's profile, which everyone sees who opens it.
import { type QueryClient, queryOptions, useQuery, useQueryClient } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { useLocalStoreSeed } from '#src/core/profiles/use-local-store-seed.ts';
import { useNostrPublish } from '#src/core/publish/use-nostr-publish.ts';
import {
  ACTIVE_THEME_KIND,
  buildActiveTheme,
  parseThemeEvent,
  type ThemeDefinition,
  type ThemeToPublish,
} from '#src/personal/themes/theme-event.ts';
import { evenIfQueued, withFontFiles } from '#src/personal/themes/use-theme-library.ts';
import { useEventSource } from './follow-numbers.ts';
import { type EventSource, readRelaysFirst } from './read-newest.ts';

const profileThemeKey = (pubkey = '') => ['profile-theme', pubkey] as const;

const STALE_MS = 300_000;
const NONE_STALE_MS = 60_000;
const KEPT_MS = 600_000;
const READ_TIMEOUT_MS = 10_000;

export interface ProfileTheme {
  readonly event?: Rumor | undefined;
  readonly theme?: ThemeDefinition | undefined;
}

const filterOf = (pubkey: string) => ({ kinds: [ACTIVE_THEME_KIND], authors: [pubkey] });
const profileThemeOf = (event: Rumor | undefined): ProfileTheme => ({ event, theme: event && parseThemeEvent(event) });

const profileThemeOptions = (source: EventSource, pubkey: string) =>
  queryOptions({
    queryKey: profileThemeKey(pubkey),
    queryFn: async ({ signal }): Promise<ProfileTheme> =>
      profileThemeOf(await readRelaysFirst(source, filterOf(pubkey), signal)),
    staleTime: ({ state }) => (state.data?.event ? STALE_MS : NONE_STALE_MS),
    gcTime: KEPT_MS,
  });

/** Only the colours: components load images and fonts when they show them. */
export const prefetchProfileTheme = (queryClient: QueryClient, source: EventSource, pubkey: string): Promise<void> =>
  queryClient.prefetchQuery(profileThemeOptions(source, pubkey));

/** Returns the theme stored on the device immediately, and then the current one. */
export function useProfileTheme(pubkey: string) {
  const source = useEventSource();
  useLocalStoreSeed({
    queryKey: profileThemeKey(pubkey),
    filter: filterOf(pubkey),
    toData: profileThemeOf,
    getEvent: ({ event }: ProfileTheme) => event,
  });
  return useQuery({ ...profileThemeOptions(source, pubkey), refetchOnWindowFocus: false, retry: 1 });
}

/**
 * Changes or removes the account's own theme. The change is shown immediately, and reverted if it could not be
 * published.
 */
export function usePublishProfileTheme() {
  const pubkey = useCurrentUser().user?.pubkey ?? '';
  const queryClient = useQueryClient();
  const source = useEventSource();
  const { mutateAsync, isPending } = useNostrPublish();
  const publish = async (theme: ThemeToPublish | undefined): Promise<void> => {
    const queryKey = profileThemeKey(pubkey);
    const template = buildActiveTheme(theme && withFontFiles(theme));
    const signal = AbortSignal.timeout(READ_TIMEOUT_MS);
    const known = queryClient.getQueryData<ProfileTheme>(queryKey);
    const newest = await readRelaysFirst(source, filterOf(pubkey), signal).catch(() => undefined);
    const prev = newest ?? known?.event;
    if (newest && theme && isSameTheme(newest.tags, template.tags)) return;
    await queryClient.cancelQueries({ queryKey });
    queryClient.setQueryData(queryKey, profileThemeOf({ ...emptyEvent(pubkey), ...template }));
    try {
      // Between two versions with the same date, it would be random which one relays keep.
      const created_at = Math.max(nowSeconds(), (prev?.created_at ?? 0) + 1);
      const { event } = await evenIfQueued(mutateAsync({ ...template, created_at, ...(prev && { prev }) }));
      queryClient.setQueryData(queryKey, profileThemeOf(event));
    } catch (error) {
      queryClient.setQueryData(queryKey, known ?? {});
      throw error;
    }
  };
  return { publish, isPending };
}

const emptyEvent = (pubkey: string) => ({ id: '', pubkey, created_at: 0 }) as Rumor;

/** Ignores which app has published them, and when it first did. */
function isSameTheme(one: Rumor['tags'], other: Rumor['tags']): boolean {
  const textOf = (tags: Rumor['tags']) =>
    tags
      .filter(([name]) => name !== 'client' && name !== 'published_at')
      .map((tag) => JSON.stringify(tag))
      .toSorted()
      .join();
  return textOf(one) === textOf(other);
}
