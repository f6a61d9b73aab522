import type { Pubkey } from '#src/core/contracts/ids.ts';
import { dmReadKey } from '#src/core/names/room-keys.ts';
import { imetaMimeOf, isThreadReply, type NotifyCandidate, notifyBody } from '#src/core/wire/notify-candidates.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { isMessageKind, PRIVATE_MESSAGE_KIND } from '../protocol/kinds.ts';
import { arrivalTimeOf } from '../protocol/rumor.ts';
import type { Dm17RumorRow } from '../types.ts';

/** The messages of others. What is said of a file is for the presenter to word. */
export const dm17NotifyCandidates = (rows: readonly Dm17RumorRow[], self: Pubkey): NotifyCandidate[] =>
  rows
    .filter(({ author, kind }) => author !== self && isMessageKind(kind))
    .map((row) => {
      const { author, content, kind, peers, rumorId, tags, wrapId } = row;
      const peer = joinPeerKey(peers);
      return {
        plane: 'dm',
        author,
        createdAt: arrivalTimeOf(row),
        mention: true,
        kind,
        eventId: rumorId,
        wrapId,
        roomKey: dmReadKey(peer),
        readKey: dmReadKey(peer),
        path: buildRoutePath({ kind: 'dm', peer, messageId: rumorId }),
        ...(kind === PRIVATE_MESSAGE_KIND && { body: notifyBody(content) }),
        content,
        imetaMime: imetaMimeOf(tags),
        threadReply: isThreadReply(kind, tags),
        peer,
      };
    });
