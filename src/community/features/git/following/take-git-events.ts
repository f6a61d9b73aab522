// Takes repository events from the live subscription and stores them.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { tavrineChannelReadKey } from '#src/core/names/room-keys.ts';
import { gitRootsScope, gitScope } from '#src/core/names/wire-scopes.ts';
import { GIT_COMMENT_KIND, GIT_KINDS } from '#src/core/nostr/git-kinds.ts';
import {
  findAttachedRepository,
  type GitWorkItem,
  parseGitComment,
  parseGitStatusEvent,
  parseGitWorkItem,
} from '#src/core/nostr/git-tickets.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import type { NotifyCandidate } from '#src/core/wire/notify-candidates.ts';
import { keepPlainEvents, wireTopicOf } from '#src/core/wire/plain-events.ts';
import { registerWireHandler } from '#src/core/wire/router.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { isAttachmentActiveAt } from '#src/community/protocol/rules/channel-git.ts';
import { ciEventRepository } from '../model/ci-runs.ts';
import type { FollowedRepository } from './git-wire-inputs.ts';

/** Relay groups have comments as well, whose events carry a topic of their own. */
const isCommentDeletion = (event: NostrEvent): boolean =>
  event.kind === DELETION_KIND &&
  event.tags.some(([name, value]) => name === 'k' && value === String(GIT_COMMENT_KIND)) &&
  !wireTopicOf(event);

interface Followed {
  readonly repositories: readonly FollowedRepository[];
  readonly roots: readonly GitWorkItem[];
  readonly onComment: (author: Pubkey) => void;
}

/** Takes events until the returned function is called. */
export function takeGitEvents(eventStore: Promise<EventStore>, self: Pubkey, followed: Followed): Release {
  const repositories = new Map(followed.repositories.map((one) => [one.address.coordinate, one]));
  const roots = new Map<EventId, GitWorkItem>(followed.roots.map((root) => [root.id, root]));

  const readEvent = (event: NostrEvent) => {
    const opened = parseGitWorkItem(event);
    const answer = opened ? undefined : (parseGitComment(event) ?? parseGitStatusEvent(event));
    const ticket = opened ?? (answer && roots.get(answer.ticketId));
    const address = ticket ? findAttachedRepository(ticket, repositories) : ciEventRepository(event, repositories);
    const repository = address && repositories.get(address.coordinate);
    return repository && { event, repository, ticket, isNew: opened !== undefined };
  };
  type Happening = NonNullable<ReturnType<typeof readEvent>>;

  const candidatesOf = ({ event, isNew, repository, ticket }: Happening): NotifyCandidate[] => {
    const status = parseGitStatusEvent(event);
    const mayNotify = !status || status.author === repository.address.owner || status.author === ticket?.author;
    if (!ticket || event.pubkey === self || !mayNotify) return [];
    const active = repository.attachments.filter(
      (attachment) => attachment.showsActivity && isAttachmentActiveAt(attachment, event.created_at),
    );
    return active.map(({ channelId, communityId }) => {
      const roomKey = tavrineChannelReadKey(channelId);
      return {
        plane: 't2',
        author: event.pubkey,
        createdAt: event.created_at,
        mention: false,
        kind: event.kind,
        eventId: event.id,
        roomKey,
        readKey: roomKey,
        path: `${buildRoutePath({ kind: 'tavrine', communityId, channelId })}?ticket=${ticket.id}`,
        channelIdHex: channelId,
        git: {
          action: isNew ? (ticket.type === 'issue' ? 'issue' : 'pr') : status ? 'status' : 'comment',
          repository: repository.address.identifier,
          ticketId: ticket.id,
          ...(isNew && { ticketTitle: ticket.subject }),
        },
      };
    });
  };

  return registerWireHandler('plain events', {
    accepts: (event) => isCommentDeletion(event) || (GIT_KINDS.has(event.kind) && readEvent(event) !== undefined),
    async take(events, { relay }) {
      const { fresh, incomplete } = await keepPlainEvents(eventStore, events, relay);
      const happenings = fresh.flatMap((event) => readEvent(event) ?? []);
      for (const { event, isNew, ticket } of happenings) {
        if (isNew && ticket) roots.set(ticket.id, ticket);
        const comment = parseGitComment(event);
        if (comment) followed.onComment(comment.author);
      }
      // The repository of a deleted comment is unknown here, so all of them count as changed.
      const changed = fresh.some(isCommentDeletion) ? [...repositories.keys()].map(gitScope) : [];
      return {
        scopes: [
          ...changed,
          ...happenings.flatMap(({ isNew, repository: { address } }) => [
            gitScope(address.coordinate),
            ...(isNew ? [gitRootsScope(address.coordinate)] : []),
          ]),
        ],
        candidates: happenings.flatMap(candidatesOf),
        incomplete,
      };
    },
  });
}
