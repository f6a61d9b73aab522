import { useQuery } from '@tanstack/react-query';
import { EMOJI_PACK_KIND } from '#src/accounts/lists/emoji/emoji-pack.ts';
import { RELAY_SETTINGS, accountWriteRelays } from '#src/core/config/account-relays.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { parseAddressCoordinate } from '#src/core/nostr/nip19.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useCustomEmojis } from '../custom-emojis.ts';
import { findRemoteEmojiSource, indexEmojiSources, type EmojiSource } from './find-emoji-source.ts';

/** Query key of the packs by image URL, as far as this device knows them. */
const EMOJI_PACK_INDEX_KEY = ['emoji-pack-url-index'] as const;
/** Query key of the pack of one image, as found on relays. */
const emojiSourceKey = (url: string, author: string) => ['emoji-source-remote', url, author] as const;

const FALLBACK_NAME = messageDescriptor({ id: 'useEmojiSource.fallbackName', defaultMessage: 'Emoji pack' });

const MAX_INDEXED = 500;
const INDEX_STALE_MS = 300_000;
const REMOTE_STALE_MS = 1_800_000;

/**
 * Finds the pack that contains an emoji's image. Relays are asked only if there is an author and this device doesn't
 * know the pack.
 */
export function useEmojiSource(
  url: string,
  author?: string,
): { readonly source: EmojiSource | undefined; readonly isLoading: boolean } {
  const { formatMessage } = useAppIntl();
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const relays = accountWriteRelays(useSettings(RELAY_SETTINGS));
  const own = useCustomEmojis().emojis.find((emoji) => emoji.url === url && emoji.packCoord);
  const index = useQuery({
    queryKey: EMOJI_PACK_INDEX_KEY,
    queryFn: async ({ signal }) => {
      const filter = { kinds: [EMOJI_PACK_KIND], limit: MAX_INDEXED };
      return indexEmojiSources(await (await eventStore).query([filter], { signal }).catch(() => []));
    },
    staleTime: INDEX_STALE_MS,
    networkMode: 'always',
  });
  const local = own?.packCoord
    ? {
        coord: own.packCoord,
        name: own.packName || parseAddressCoordinate(own.packCoord)?.identifier || formatMessage(FALLBACK_NAME),
      }
    : index.data?.get(url);
  const remote = useQuery({
    queryKey: emojiSourceKey(url, author ?? ''),
    queryFn: async ({ signal }) =>
      (author &&
        (await findRemoteEmojiSource(author, url, { pool: nostr, store: await eventStore, relays, signal }))) ||
      null,
    enabled: author !== undefined && index.isFetched && !local,
    staleTime: REMOTE_STALE_MS,
    networkMode: 'always',
  });
  const source = local ?? remote.data ?? undefined;
  return { source, isLoading: !source && author !== undefined && (!index.isFetched || !remote.isFetched) };
}
