import { useEffect } from 'react';
import { loadCustomEmojis, saveCustomEmojis } from '#src/accounts/lists/emoji/stored-custom-emojis.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { buildCustomEmojis } from './build-custom-emojis.ts';
import { setOwnCustomEmojis } from './own-custom-emojis.ts';
import { useEmojiList, type EmojiListData } from './packs/use-emoji-list.ts';

/** Puts the account's custom emoji together. Draws nothing. */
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

/** A list or packs that could not be found take nothing away; only an empty list does. */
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
