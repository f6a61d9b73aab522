import { nowSeconds } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { editedEmojiTags } from '#src/chat/composer/edited-emoji-tags.ts';
import type { CustomEmoji } from '#src/personal/emoji/custom-emojis.ts';
import type { Dm17RumorRow } from '../types.ts';
import { editedAtOf } from './changed-messages.ts';
import { PRIVATE_MESSAGE_KIND } from './kinds.ts';
import { buildDmRumor } from './rumor.ts';
import { dm17DeletionTags } from './rumor-tags.ts';

/**
 * Private messages can't be changed, so an edit consists of a new message with the same date and the deletion of the
 * old one. The new one is sent first: a reader who gets only one of the two then has the message twice instead of not
 * at all.
 */
export function editDm17Message(
  edited: Dm17RumorRow,
  peers: readonly string[],
  newContent: string,
  /** The custom emoji available to the writer. */
  emojis: readonly CustomEmoji[] = [],
  nowSecs = nowSeconds(),
): { readonly replacement: Rumor; readonly deletion: Rumor } {
  const { author: pubkey, createdAt, kind, rumorId, tags } = edited;
  if (kind !== PRIVATE_MESSAGE_KIND) throw new Error('Only NIP-17 chat messages can be edited');
  // This time links the new message to the deletion, so no two edits may share it.
  const editedAt = Math.max(Math.floor(nowSecs), (editedAtOf(edited) || 0) + 1);
  const kept = tags.filter(([name]) => name !== 'edited' && name !== 'emoji');
  return {
    replacement: buildDmRumor({
      kind,
      content: newContent,
      tags: [...kept, ...editedEmojiTags(newContent, tags, emojis), ['edited', String(editedAt)]],
      createdAt,
      pubkey,
    }),
    deletion: buildDmRumor({
      kind: DELETION_KIND,
      content: '',
      tags: dm17DeletionTags(peers, rumorId, kind),
      createdAt: editedAt,
      pubkey,
    }),
  };
}
