// Forum channels show titled posts instead of a chat. Users can switch them to a chat on their device.
import { useSyncExternalStore } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { FORUM_AS_CHAT_KEY } from '#src/core/names/storage-keys.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';

const changes = new Listeners();
let known: { readonly text: string | null; readonly ids: ReadonlySet<string> } = { text: null, ids: new Set() };

/** Returns the same set while its content is unchanged. */
function forumAsChatChannels(): ReadonlySet<string> {
  const text = readLocal(FORUM_AS_CHAT_KEY);
  if (text !== known.text) known = { text, ids: parseIds(text) };
  return known.ids;
}

export function toggleForumAsChat(channelIdHex: ChannelId): void {
  const ids = new Set(forumAsChatChannels());
  if (!ids.delete(channelIdHex)) ids.add(channelIdHex);
  writeLocal(FORUM_AS_CHAT_KEY, JSON.stringify([...ids]));
  changes.notify();
}

export const useForumAsChat = (): ReadonlySet<string> =>
  useSyncExternalStore(subscribeForumAsChat, forumAsChatChannels);

export const isForum = (channel: Pick<CommunityChannel, 'view'> | undefined): boolean => channel?.view === 'forum';

export const isForumView = (channel: CommunityChannel, forumAsChat: ReadonlySet<string>): boolean =>
  isForum(channel) && !forumAsChat.has(channel.idHex);

function subscribeForumAsChat(listener: () => void): Release {
  const onStorage = ({ key }: StorageEvent) => {
    // The key is `null` if the whole storage was cleared.
    if (key === FORUM_AS_CHAT_KEY || key === null) listener();
  };
  const release = changes.subscribe(listener);
  window.addEventListener('storage', onStorage);
  return () => {
    release();
    window.removeEventListener('storage', onStorage);
  };
}

function parseIds(text: string | null): ReadonlySet<string> {
  try {
    const ids: unknown = JSON.parse(text ?? '[]');
    return new Set(Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : []);
  } catch {
    return new Set();
  }
}
