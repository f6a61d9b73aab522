// The last rows of recently viewed chats. They are in local storage, which can be read synchronously before the first
// render.
import { useEffect } from 'react';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { CHAT_SNAPSHOT_INDEX_KEY, chatSnapshotStorageKey } from '#src/core/names/storage-keys.ts';
import { encodeFolded, parseFoldedJson } from '#src/core/store/folded-json.ts';

const MAX_ROWS = 30;
const MAX_CHATS = 16;
const WRITE_DELAY_MS = 800;

export const chatSnapshotKey = {
  /** Old-style messages with one user. */
  dm: (pubkey: Pubkey, peer: string): string => `dm:${pubkey}|${peer}`,
  dm17: (pubkey: string, conversation: string): string => `dm17:${pubkey}|${conversation}`,
  nip29: (pubkey: Pubkey | undefined, relay: RelayUrl, groupId: string): string =>
    `nip29:${pubkey ?? ''}|${relay}|${groupId}`,
};

/** `Row` must be the type that was written under the key. */
export function readChatSnapshot<Row>(key: string | undefined): Row[] | undefined {
  const text = key && readLocal(chatSnapshotStorageKey(key));
  const rows = text ? parseFoldedJson(text) : undefined;
  return Array.isArray(rows) && rows.length > 0 ? (rows as Row[]) : undefined;
}

/** `rows` must be oldest first. */
export function writeChatSnapshot(key: string | undefined, rows: readonly unknown[]): void {
  if (!key || rows.length === 0) return;
  if (!writeLocal(chatSnapshotStorageKey(key), encodeFolded(rows.slice(-MAX_ROWS)))) return;
  const order = [...readOrder().filter((other) => other !== key), key];
  for (const oldest of order.splice(0, order.length - MAX_CHATS)) writeLocal(chatSnapshotStorageKey(oldest), null);
  writeLocal(CHAT_SNAPSHOT_INDEX_KEY, JSON.stringify(order));
}

/** Writes the rows once they haven't changed for a moment. */
export function usePersistChatSnapshot(key: string | undefined, rows: readonly unknown[], enabled = true): void {
  useEffect(() => {
    if (!enabled || !key || rows.length === 0) return undefined;
    const timer = setTimeout(() => writeChatSnapshot(key, rows), WRITE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [key, rows, enabled]);
}

/** Deletes the snapshots of all chats that contain messages by a blocked user. */
export function purgeAuthorFromChatSnapshots(author: string): void {
  forgetChatSnapshots((key) =>
    readChatSnapshot<{ pubkey?: string; author?: string } | null>(key)?.some(
      (row) => row?.pubkey === author || row?.author === author,
    ),
  );
}

export function forgetChatSnapshots(isForgotten: (key: string) => boolean | undefined): void {
  const order = readOrder();
  const kept = order.filter((key) => !isForgotten(key));
  if (kept.length === order.length) return;
  for (const key of order) if (!kept.includes(key)) writeLocal(chatSnapshotStorageKey(key), null);
  writeLocal(CHAT_SNAPSHOT_INDEX_KEY, JSON.stringify(kept));
}

/** For messages that were removed from this device. */
export function dropFromChatSnapshots(ids: readonly string[]): void {
  for (const key of readOrder()) {
    const rows = readChatSnapshot<{ id?: string; rumorId?: string } | null>(key) ?? [];
    const kept = rows.filter((row) => !ids.includes(row?.id ?? '') && !ids.includes(row?.rumorId ?? ''));
    if (kept.length < rows.length) writeLocal(chatSnapshotStorageKey(key), encodeFolded(kept));
  }
}

/** Least recently written first. */
function readOrder(): string[] {
  try {
    const order: unknown = JSON.parse(readLocal(CHAT_SNAPSHOT_INDEX_KEY) ?? '[]');
    return Array.isArray(order) ? order.filter((key) => typeof key === 'string') : [];
  } catch {
    return [];
  }
}
