import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { CustomTheme, ThemeFont } from '#src/core/config/app-config.ts';
import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { PublishRequest } from '#src/core/publish/publish-event.ts';
import { useNostrPublish } from '#src/core/publish/use-nostr-publish.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { fontCdnUrl } from '#src/shell/theme/font-catalog.ts';
import { removeFromDiscover, showInDiscover } from './discover-theme-lists.ts';
import { buildThemeDefinition, buildThemeDeletion, THEME_DEFINITION_KIND } from './theme-event.ts';
import { foldUserThemes, type UserTheme } from './user-themes.ts';

/** Query key of the themes that an account has published. */
const userThemesKey = (pubkey = '') => ['user-themes', pubkey] as const;

const TIMEOUT_MS = 6_000;
const STALE_MS = 60_000;
const MAX_THEMES = 100;

export interface PublishedTheme {
  readonly event: NostrEvent;
  /** No relay has it yet. It is sent as soon as one is reachable. */
  readonly queued: boolean;
}

/** The themes that the logged-in account has created or saved. */
export function useUserThemes() {
  const pubkey = useCurrentUser().user?.pubkey;
  const { nostr } = useNostr();
  const filter = { kinds: [THEME_DEFINITION_KIND], authors: pubkey ? [pubkey] : [], limit: MAX_THEMES };
  return useQuery({
    queryKey: userThemesKey(pubkey),
    queryFn: pubkey
      ? async ({ signal }) =>
          foldUserThemes(
            await nostr.query([filter], { signal: AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]) }),
          )
      : skipToken,
    staleTime: STALE_MS,
  });
}

/** Publishes and deletes themes of the library, and updates the lists that show them. Rejects with the reason. */
export function useThemeLibrary() {
  const pubkey = useCurrentUser().user?.pubkey;
  const queryClient = useQueryClient();
  const { mutateAsync, isPending } = useNostrPublish();
  const publish = (request: PublishRequest) => evenIfQueued(mutateAsync(request));
  const change = (edit: (themes: readonly UserTheme[]) => UserTheme[]) => {
    const queryKey = userThemesKey(pubkey);
    queryClient.setQueryData<UserTheme[]>(queryKey, (themes) => themes && edit(themes));
    void queryClient.invalidateQueries({ queryKey, refetchType: 'none' });
  };
  return {
    isPending,
    publishTheme: async (
      theme: CustomTheme & { readonly description?: string | undefined },
      editing?: UserTheme,
    ): Promise<PublishedTheme> => {
      const template = buildThemeDefinition(withFontFiles(theme), editing?.identifier);
      const published = await publish({ ...template, ...(editing && { prev: editing.event }) });
      change((themes) => foldUserThemes([published.event, ...themes.map(({ event }) => event)]));
      showInDiscover(queryClient, published.event, editing !== undefined);
      return published;
    },
    deleteTheme: async ({ event, identifier }: UserTheme): Promise<void> => {
      await publish(buildThemeDeletion(event, identifier));
      change((themes) => themes.filter((theme) => theme.identifier !== identifier));
      removeFromDiscover(queryClient, event);
    },
  };
}

/** Adds the URLs by which other apps load the fonts. Names use the text font unless another one was chosen. */
export function withFontFiles<Theme extends CustomTheme>({ font, titleFont = font, ...theme }: Theme): Theme {
  const [text, names] = [font, titleFont].map((chosen): ThemeFont | undefined => {
    const url = chosen && fontCdnUrl(chosen.family, chosen.url);
    return chosen && { family: chosen.family, ...(url && { url }) };
  });
  return { ...theme, ...(text && { font: text }), ...(names && { titleFont: names }) } as Theme;
}

export async function evenIfQueued(publishing: Promise<NostrEvent>): Promise<PublishedTheme> {
  try {
    return { event: await publishing, queued: false };
  } catch (error) {
    if (isPublishQueuedError(error)) return { event: error.event, queued: true };
    throw error;
  }
}
