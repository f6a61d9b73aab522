// The conversation list of the last visit, shown before anything has been loaded.
import { useEffect } from 'react';
import { useSetting } from '#src/core/config/use-setting.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { useDelayedJob } from '#src/accounts/settings/sync/delayed-job.ts';
import { parseConversationKey, splitPeerKey } from '../../conversation-key.ts';
import {
  dmListSnapshotEmojiTags,
  type DmListSnapshotRow,
  readDmListSnapshot,
  writeDmListSnapshot,
} from '../../snapshots/list-snapshot.ts';
import type { ConversationListRow } from './assemble-rows.ts';

const WRITE_DELAY_MS = 800;

export const readListRows = (self: string | undefined): ConversationListRow[] =>
  (readDmListSnapshot(self) ?? []).flatMap((row) => listRowOf(row) ?? []);

function listRowOf(row: DmListSnapshotRow): ConversationListRow | undefined {
  const key = parseConversationKey(row.peer);
  if (!key) return undefined;
  const { author: pubkey, createdAt: created_at, emojiTags: tags = [], eventId: id = '', mine, preview } = row;
  return { key, peers: splitPeerKey(key), latest: { id, pubkey, created_at, tags }, plaintext: preview, mine };
}

/** Saves the rows for the next visit. `rows` is undefined until they are loaded. */
export function useListSnapshot(
  self: string | undefined,
  rows: readonly ConversationListRow[] | undefined,
  previews: ReadonlyMap<string, string>,
): void {
  const showsPreviews = useSetting('showDmPreviews');
  const writing = useDelayedJob(
    async () =>
      rows &&
      writeDmListSnapshot(
        self,
        rows.flatMap((row) => snapshotRowOf(row, previews, showsPreviews)),
      ),
    { delayMs: WRITE_DELAY_MS, failure: 'Failed to keep the list of conversations for the next visit:' },
  );
  useEffect(() => {
    if (rows) writing.request();
  }, [writing, rows, previews, showsPreviews]);
}

function snapshotRowOf(
  { key, latest, mine, plaintext }: ConversationListRow,
  previews: ReadonlyMap<string, string>,
  showsPreviews: boolean,
): DmListSnapshotRow[] {
  if (!latest) return [];
  const { created_at: createdAt, id, pubkey: author, tags } = latest;
  const preview = showsPreviews ? (plaintext ?? previews.get(key)) : undefined;
  const expiresAt = expirationOf(tags);
  const emojiTags = dmListSnapshotEmojiTags(tags);
  return [
    {
      peer: key,
      eventId: id,
      createdAt,
      author,
      mine,
      ...(preview !== undefined && { preview }),
      ...(expiresAt !== undefined && { expiresAt }),
      ...(emojiTags && { emojiTags }),
    },
  ];
}
