import { useEffect } from 'react';
import { loadCustomEmojis, saveCustomEmojis } from '#src/accounts/lists/emoji/stored-custom-emojis.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { buildCustomEmojis } from './build-custom-emojis.ts';
import { setOwnCustomEmojis } from './own-custom-emojis.ts';
import { useEmojiList, type EmojiListData } from './packs/use-emoji-list.ts';

/** Loads the account's custom emoji. Renders nothing. */
export function CustomEmojisSync() {
  const pubkey = useCurrentUser().user?.pubkey;
  const { data, isLoading } = useEmojiList();
  useEffect(() => {
    if (!pubkey) return;
    const emojis = data ? knownOrNew(pubkey, data) : loadCustomEmojis(pubkey);
    setOwnCustomEmojis({ emojis, isLoading });
  }, [pubkey, data, isLoading]);
  useEffect(() => () => setOwnCustomEmojis(), [pubkey]);
  return null;
}

/** Keeps the stored emoji if the list or its packs couldn't be found. Only an empty list removes them. */
function knownOrNew(pubkey: string, { event, packs }: EmojiListData) {
  const emojis = event
    ? buildCustomEmojis(
        event,
        packs.flatMap((pack) => pack.event ?? []),
      )
    : [];
  const isEmptyList = event && packs.length === 0;
  if (emojis.length === 0 && !isEmptyList) return loadCustomEmojis(pubkey);
  saveCustomEmojis(pubkey, emojis);
  return emojis;
}
