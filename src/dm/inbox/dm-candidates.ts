import type { Pubkey } from '#src/core/contracts/ids.ts';
import { dmReadKey } from '#src/core/names/room-keys.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import {
  imetaMimeOf,
  isThreadReply,
  type NotifyCandidate,
  notifyBody,
  textBesideFiles,
} from '#src/core/wire/notify-candidates.ts';
import { mentionedPubkeys } from '#src/chat/composer/text/model/mentions.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { changedMessages, editedAtOf } from '../protocol/changed-messages.ts';
import { isMessageKind, PRIVATE_MESSAGE_KIND } from '../protocol/kinds.ts';
import { arrivalTimeOf } from '../protocol/rumor.ts';
import { withoutDeleted } from '../protocol/without-deleted.ts';
import type { Dm17RumorRow } from '../types.ts';

/** Messages by others, and their edits and deletions. The presenter writes the text for files. */
export function dm17NotifyCandidates(rows: readonly Dm17RumorRow[], self: Pubkey): NotifyCandidate[] {
  // A message that arrives together with its edit is reported as edited, once.
  const known = new Set<string>(rows.map(({ rumorId }) => rumorId));
  const corrected = new Set(changedMessages(rows).values());
  return withoutDeleted(rows).flatMap((row) => {
    if (row.author === self) return [];
    if (row.kind === DELETION_KIND) {
      const deletes = row.tags.flatMap(([name, id = '']) => (name === 'e' && !known.has(id) ? [id] : []));
      return deletes.length > 0 ? [{ ...candidateOf(row, self), deletes }] : [];
    }
    if (!isMessageKind(row.kind)) return [];
    const isEdited = editedAtOf(row) !== undefined && !corrected.has(row);
    return [{ ...candidateOf(row, self), ...(isEdited && { edited: true }) }];
  });
}

function candidateOf(row: Dm17RumorRow, self: Pubkey): NotifyCandidate {
  const { author, content, kind, peers, rumorId, tags, wrapId } = row;
  const peer = joinPeerKey(peers);
  const text = textBesideFiles(content, tags);
  return {
    plane: 'dm',
    author,
    createdAt: arrivalTimeOf(row),
    datedSecs: row.createdAt,
    // In a group, every message has tags for all participants, so only mentions in the text count.
    mention: peers.length === 1 || mentionedPubkeys(content).includes(self),
    kind,
    eventId: rumorId,
    wrapId,
    roomKey: dmReadKey(peer),
    readKey: dmReadKey(peer),
    path: buildRoutePath({ kind: 'dm', peer, messageId: rumorId }),
    ...(kind === PRIVATE_MESSAGE_KIND && { body: notifyBody(text) }),
    content: text,
    imetaMime: imetaMimeOf(tags),
    threadReply: isThreadReply(kind, tags),
    peer,
  };
}
