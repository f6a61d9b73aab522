// The last rows of recently viewed chats. They are in memory, so that the first render can show them, and in the device
// database, which a logout deletes. What was in local storage stays on the disk.
import { useEffect } from 'react';
import { deviceMs } from '#src/core/clock.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { CHAT_SNAPSHOT_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { encodeFolded, parseFoldedJson } from '#src/core/store/folded-json.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';

const MAX_ROWS = 30;
const MAX_CHATS = 16;
const WRITE_DELAY_MS = 800;

interface ChatSnapshot {
  readonly rows: string;
  readonly writtenMs: number;
}

/** Await `ready` before the first read. */
export const chatSnapshots = new KvPrefixMap<ChatSnapshot>({ prefix: CHAT_SNAPSHOT_PREFIX });

export const chatSnapshotKey = {
  /** Old-style messages with one user. */
  dm: (pubkey: Pubkey, peer: string): string => `dm:${pubkey}|${peer}`,
  dm17: (pubkey: string, conversation: string): string => `dm17:${pubkey}|${conversation}`,
  nip29: (pubkey: Pubkey | undefined, relay: RelayUrl, groupId: string): string =>
    `nip29:${pubkey ?? ''}|${relay}|${groupId}`,
};

/** `Row` must be the type that was written under the key. */
export function readChatSnapshot<Row>(key: string | undefined): Row[] | undefined {
  const snapshot = key && chatSnapshots.get(key);
  const rows = snapshot ? parseFoldedJson(snapshot.rows) : undefined;
  return Array.isArray(rows) && rows.length > 0 ? (rows as Row[]) : undefined;
}

/** `rows` must be oldest first. */
export function writeChatSnapshot(key: string | undefined, rows: readonly unknown[]): void {
  if (!key || rows.length === 0) return;
  chatSnapshots.set(key, { rows: encodeFolded(rows.slice(-MAX_ROWS)), writtenMs: deviceMs() });
  const writtenMs = (chat: string) => chatSnapshots.get(chat)?.writtenMs ?? 0;
  const others = chatSnapshots.ids().filter((chat) => chat !== key);
  const newestFirst = others.toSorted((a, b) => writtenMs(b) - writtenMs(a));
  for (const oldest of newestFirst.slice(MAX_CHATS - 1)) chatSnapshots.delete(oldest);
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
export async function purgeAuthorFromChatSnapshots(author: string): Promise<void> {
  await chatSnapshots.ready();
  for (const key of chatSnapshots.ids()) {
    const rows = readChatSnapshot<{ pubkey?: string; author?: string } | null>(key) ?? [];
    if (rows.some((row) => row?.pubkey === author || row?.author === author)) chatSnapshots.delete(key);
  }
}

/** For messages that were removed from this device. */
export async function dropFromChatSnapshots(ids: readonly string[]): Promise<void> {
  await chatSnapshots.ready();
  for (const key of chatSnapshots.ids()) {
    const rows = readChatSnapshot<{ id?: string; rumorId?: string } | null>(key) ?? [];
    const kept = rows.filter((row) => !ids.includes(row?.id ?? '') && !ids.includes(row?.rumorId ?? ''));
    if (kept.length === rows.length) continue;
    if (kept.length === 0) chatSnapshots.delete(key);
    else chatSnapshots.set(key, { rows: encodeFolded(kept), writtenMs: chatSnapshots.get(key)?.writtenMs ?? 0 });
  }
}
