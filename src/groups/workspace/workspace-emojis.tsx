import { useQuery } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { VELK_CUSTOM_EMOJI_TAG, VELK_EMOJI_PACK_KIND } from '#src/core/nostr/velk-kinds.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { emojiPackCoordinate, emojiPackEmojis, emojiPackTitle } from '#src/accounts/lists/emoji/emoji-pack.ts';
import { CustomEmojisContext, useCustomEmojis, type CustomEmoji } from '#src/personal/emoji/custom-emojis.ts';

const FRESH_MS = 600_000;
const TIMEOUT_MS = 8_000;
const MAX_PACKS = 200;

export interface WorkspaceEmojisProps {
  readonly relayUrl: RelayUrl;
  readonly children: ReactNode;
}

/** Adds the custom emoji that the members of a workspace share to the reader's own. */
export function WorkspaceEmojis({ children, relayUrl }: WorkspaceEmojisProps) {
  const { nostr } = useNostr();
  const own = useCustomEmojis();
  const { data } = useQuery({
    queryKey: ['velk', 'emoji-palette', relayUrl],
    queryFn: async ({ signal }) => {
      const filters = [{ kinds: [VELK_EMOJI_PACK_KIND], '#d': [VELK_CUSTOM_EMOJI_TAG], limit: MAX_PACKS }];
      return sharedEmojis(await nostr.relay(relayUrl).queryStrict(filters, { signal, timeoutMs: TIMEOUT_MS }));
    },
    staleTime: FRESH_MS,
  });
  return <CustomEmojisContext value={data?.length ? withShared(own, data) : own}>{children}</CustomEmojisContext>;
}

/** If several members use the same shortcode, the emoji from the oldest pack wins. */
function sharedEmojis(packs: readonly Rumor[]): CustomEmoji[] {
  const emojis = new Map<string, CustomEmoji>();
  for (const pack of packs.toSorted((a, b) => a.created_at - b.created_at)) {
    const packCoord = emojiPackCoordinate(pack.pubkey, VELK_CUSTOM_EMOJI_TAG);
    const packName = emojiPackTitle(pack);
    for (const emoji of emojiPackEmojis(pack)) {
      if (!emojis.has(emoji.shortcode)) {
        emojis.set(emoji.shortcode, { ...emoji, packCoord, packName, workspace: true });
      }
    }
  }
  return [...emojis.values()];
}

/** If a shortcode exists in both, the reader's own emoji wins. */
function withShared({ emojis, isLoading }: ReturnType<typeof useCustomEmojis>, shared: readonly CustomEmoji[]) {
  const taken = new Set(emojis.map(({ shortcode }) => shortcode));
  return { emojis: [...emojis, ...shared.filter(({ shortcode }) => !taken.has(shortcode))], isLoading };
}
