// The last rendered rows of a conversation, so that it shows something as soon as it is opened.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { isRemovedMessage } from '#src/core/store/removed-messages.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { chatSnapshotKey, readChatSnapshot, usePersistChatSnapshot } from '../snapshots/chat-snapshots.ts';
import type { Dm17RumorRow, DmConversationKey } from '../types.ts';
import { type DmThread, isWholeThread } from './thread.ts';

const NO_ROWS: readonly Dm17RumorRow[] = [];

export function threadSnapshot(self: Pubkey | undefined, key: DmConversationKey | undefined): DmThread | undefined {
  const rows = self && key && readChatSnapshot<Dm17RumorRow>(chatSnapshotKey.dm17(self, key));
  return rows && { rows: rows.filter(({ rumorId }) => !isRemovedMessage(rumorId)), since: Infinity };
}

/** Disappearing messages are never saved in a snapshot. */
export function useThreadSnapshot(
  self: Pubkey | undefined,
  key: DmConversationKey | undefined,
  thread: DmThread | undefined,
): void {
  const rows = thread && isWholeThread(thread) ? thread.rows : NO_ROWS;
  const kept = rows.filter(({ tags }) => expirationOf(tags) === undefined);
  usePersistChatSnapshot(self && key && chatSnapshotKey.dm17(self, key), kept);
}
