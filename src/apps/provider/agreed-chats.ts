// The conversations in which the user has agreed that others see what they do in mini-apps.
import { readLocalObject, writeLocal } from '#src/core/local-storage.ts';
import { appChatsKey } from '#src/core/names/storage-keys.ts';
import { chatScopeKey, type ChatScope } from '#src/chat/timeline/room/chat-scope.ts';

export const hasAgreedTo = (pubkey: string, scope: ChatScope): boolean =>
  readLocalObject(appChatsKey(pubkey))?.[chatScopeKey(scope)] === true;

export function agreeTo(pubkey: string, scope: ChatScope): void {
  const key = appChatsKey(pubkey);
  writeLocal(key, JSON.stringify({ ...readLocalObject(key), [chatScopeKey(scope)]: true }));
}
