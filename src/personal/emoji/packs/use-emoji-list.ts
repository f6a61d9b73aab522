import { skipToken, useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { EMOJI_LIST_KIND, readEmojiList } from '#src/accounts/lists/emoji/emoji-list.ts';
import { EMOJI_PACK_KIND, emojiPackCoordinate, newestPackPerCoordinate } from '#src/accounts/lists/emoji/emoji-pack.ts';
import { hasCustomEmojis } from '#src/accounts/lists/emoji/stored-custom-emojis.ts';
import { changeList, evenIfQueued } from '#src/accounts/lists/own/change-list.ts';
import type { ListAccess } from '#src/accounts/lists/own/read-list.ts';
import { useListAccess } from '#src/accounts/lists/own/use-list-access.ts';
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import { CUSTOM_EMOJIS_KEY } from '#src/core/names/query-keys.ts';
import { parseAddressCoordinate } from '#src/core/nostr/nip19.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';

/** Query key of an account's emoji list and its packs. */
const customEmojisQueryKey = (pubkey = '') => [...CUSTOM_EMOJIS_KEY, pubkey] as const;
/** Query key of the packs that an account has published. */
const publishedPacksKey = (pubkey = '') => ['my-published-packs', pubkey] as const;

const MESSAGES = messageDescriptorMap({
  signIn: { id: 'useEmojiPacks.signInToManage', defaultMessage: 'Sign in to manage emoji packs.' },
  readFailed: {
    id: 'useEmojiPacks.readFailed',
    defaultMessage: "Couldn't read your emoji list. Check your connection and try again.",
  },
});

const LIST_STALE_MS = 300_000;
const PUBLISHED_STALE_MS = 60_000;
const MAX_PUBLISHED = 100;

/** `event` is undefined if the pack wasn't found. */
export interface EmojiPack {
  readonly coord: string;
  readonly event: Rumor | undefined;
}

export interface EmojiListData {
  readonly event: Rumor | null;
  /** In the order of the list. */
  readonly packs: readonly EmojiPack[];
}

/** The emoji list of the logged-in account, and its packs. */
export function useEmojiList() {
  const access = useListAccess();
  return useQuery({
    queryKey: customEmojisQueryKey(access?.user.pubkey),
    queryFn: access ? ({ signal }) => loadEmojiList(access, signal) : skipToken,
    staleTime: LIST_STALE_MS,
    retry: false,
    networkMode: 'always',
  });
}

/** The account's own packs, newest first. */
export function usePublishedEmojiPacks() {
  const access = useListAccess();
  const pubkey = access?.user.pubkey;
  return useQuery({
    queryKey: publishedPacksKey(pubkey),
    queryFn: access
      ? async ({ signal }) =>
          (
            await findPacks(
              access,
              [{ kinds: [EMOJI_PACK_KIND], authors: [access.user.pubkey], limit: MAX_PUBLISHED }],
              signal,
            )
          ).toSorted((one, other) => (other.event?.created_at ?? 0) - (one.event?.created_at ?? 0))
      : skipToken,
    staleTime: PUBLISHED_STALE_MS,
    networkMode: 'always',
  });
}

export interface EmojiListChange {
  readonly type: 'add' | 'remove';
  /** The pack's address. */
  readonly coord: string;
}

/** Adds a pack to the account's list or removes it. Never writes a list that it couldn't read. */
export function useChangeEmojiList() {
  const access = useListAccess();
  const queryClient = useQueryClient();
  return useMutation({
    networkMode: 'always',
    mutationFn: async ({ type, coord }: EmojiListChange) => {
      if (!access) throw new Error(translate(MESSAGES.signIn));
      await evenIfQueued(
        changeList(access, {
          kind: EMOJI_LIST_KIND,
          unconfirmed: MESSAGES.readFailed,
          edit: ({ newest }) => {
            if (!newest && hasCustomEmojis(access.user.pubkey)) throw new Error(translate(MESSAGES.readFailed));
            const { tags = [], content = '' } = newest ?? {};
            const others = tags.filter(([name, value]) => name !== 'a' || value !== coord);
            const isThere = others.length < tags.length;
            if (isThere === (type === 'add')) return undefined;
            return { tags: isThere ? others : [...tags, ['a', coord]], content };
          },
        }),
      );
      await queryClient.invalidateQueries({ queryKey: CUSTOM_EMOJIS_KEY });
    },
  });
}

async function loadEmojiList(access: ListAccess, signal: AbortSignal): Promise<EmojiListData> {
  const { nostr, eventStore, user, relays } = access;
  const { event, conclusive } = await readEmojiList(nostr, eventStore, user.pubkey, relays, signal);
  if (!event) {
    if (!conclusive) throw new Error(translate(MESSAGES.readFailed));
    return { event: null, packs: [] };
  }
  const named = event.tags.flatMap(([name, value = '']) => {
    const address = name === 'a' ? parseAddressCoordinate(value) : undefined;
    return address?.kind === EMOJI_PACK_KIND ? [{ coord: value, address }] : [];
  });
  const filters = named.map(({ address }) => ({
    kinds: [EMOJI_PACK_KIND],
    authors: [address.pubkey],
    '#d': [address.identifier],
    limit: 1,
  }));
  const found = new Map((await findPacks(access, filters, signal)).map((pack) => [pack.coord, pack.event]));
  return { event, packs: named.map(({ coord }) => ({ coord, event: found.get(coord) })) };
}

/** From relays and this device. If one of them fails, the other has to suffice. */
async function findPacks(
  { nostr, eventStore }: ListAccess,
  filters: readonly NostrFilter[],
  signal: AbortSignal,
): Promise<EmojiPack[]> {
  if (filters.length === 0) return [];
  const [sent, stored] = await Promise.all([
    nostr.query(filters, { signal }).catch((): Rumor[] => []),
    eventStore.then((store) => store.query(filters, { signal })).catch((): Rumor[] => []),
  ]);
  return [...newestPackPerCoordinate([...sent, ...stored])].map(([coord, event]) => ({ coord, event }));
}

export const packAddress = ({ pubkey, tags }: Pick<Rumor, 'pubkey' | 'tags'>): string =>
  emojiPackCoordinate(pubkey, tags.find(([name]) => name === 'd')?.[1] ?? '');

/** Shows a newly published pack everywhere, without fetching it from relays. */
export function useRememberPack() {
  const queryClient = useQueryClient();
  return async (event: Rumor) => {
    const coord = packAddress(event);
    queryClient.setQueryData<EmojiPack[]>(
      publishedPacksKey(event.pubkey),
      (packs) => packs && [{ coord, event }, ...packs.filter((pack) => pack.coord !== coord)],
    );
    await queryClient.invalidateQueries({ queryKey: CUSTOM_EMOJIS_KEY });
  };
}
