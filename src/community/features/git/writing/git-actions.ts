// Signs and publishes what members do in their channels' repositories. It is public, and stays in the outbox until a
// relay has accepted it.
import { nowSeconds } from '#src/core/clock.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { gitRootsScope, gitScope } from '#src/core/names/wire-scopes.ts';
import type { GitStatusKind } from '#src/core/nostr/git-kinds.ts';
import { type GitWorkItem, isGitTicketKind } from '#src/core/nostr/git-tickets.ts';
import { parseImetaTags } from '#src/core/profiles/imeta.ts';
import { deliverEvent } from '#src/core/publish/deliver-event.ts';
import { enqueueOutbox } from '#src/core/publish/outbox.ts';
import { completeTemplate } from '#src/core/publish/publish-event.ts';
import { publishTimeoutFor } from '#src/core/publish/publish-timeout.ts';
import { relayTimeSettled } from '#src/core/relay/relay-clock.ts';
import { recordOwnEventId } from '#src/core/store/own-events.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import {
  buildDeletionEvent,
  buildGitCommentEvent,
  buildGitIssueEvent,
  buildGitStatusEvent,
  type GitTemplate,
  type NewIssue,
  type WrittenRepository,
} from './git-templates.ts';

const MESSAGES = messageDescriptorMap({
  signIn: {
    id: 'useGitWorkItemActions.signIn',
    defaultMessage: 'Sign in to participate in repository discussions.',
  },
  noRelays: {
    id: 'useGitWorkItemActions.noRelays',
    defaultMessage: 'This repository has no reachable activity relays.',
  },
  wrongAccount: {
    id: 'useGitWorkItemActions.wrongAccount',
    defaultMessage: 'Signed event pubkey does not match the currently selected account.',
  },
  queued: { id: 'useGitWorkItemActions.queued.title', defaultMessage: 'Delivery queued' },
  queuedDescription: {
    id: 'useGitWorkItemActions.queued.description',
    defaultMessage: 'No repository relay answered. The post is saved and will retry.',
  },
});

export interface GitWriter {
  readonly nostr: RelayPool;
  readonly eventStore: Promise<EventStore>;
  readonly user: SignedInUser | undefined;
  /** The relays for the repository's activity. */
  readonly relays: readonly RelayUrl[];
}

export async function commentOnTicket(
  writer: GitWriter,
  ticket: GitWorkItem,
  content: string,
  media: GitTemplate['tags'],
): Promise<void> {
  await publish(writer, coordinatesOf(ticket), buildGitCommentEvent(ticket, content, firstRelay(writer), media));
}

export async function openIssue(writer: GitWriter, repository: WrittenRepository, issue: NewIssue): Promise<void> {
  await publish(writer, [repository.address.coordinate], buildGitIssueEvent(repository, issue, firstRelay(writer)));
}

export async function setTicketStatus(
  writer: GitWriter,
  ticket: GitWorkItem,
  repository: WrittenRepository,
  kind: GitStatusKind,
): Promise<void> {
  const template = buildGitStatusEvent(ticket, repository, kind, firstRelay(writer));
  await publish(writer, coordinatesOf(ticket), template);
}

export async function deleteTicketComment(writer: GitWriter, ticket: GitWorkItem, comment: Rumor): Promise<void> {
  await publish(writer, coordinatesOf(ticket), buildDeletionEvent(comment));
}

/** Replaces a comment. Keeps its files that the new text still mentions. */
export async function editTicketComment(
  writer: GitWriter,
  ticket: GitWorkItem,
  comment: Rumor,
  content: string,
): Promise<void> {
  if (content === comment.content) return;
  const media = comment.tags.filter((tag) => [...parseImetaTags([tag]).keys()].some((url) => content.includes(url)));
  // Makes the id unique. Otherwise, a return to an earlier text would produce an id that was already deleted.
  const edited = ['edited', String(nowSeconds()), comment.id];
  const next = buildGitCommentEvent(ticket, content, firstRelay(writer), [...media, edited]);
  // Signs both events first. If the user declines one of them, the comment stays unchanged.
  const replacement = await sign(writer, next, comment.created_at);
  const deletion = await sign(writer, buildDeletionEvent(comment));
  await send(writer, coordinatesOf(ticket), deletion);
  await send(writer, coordinatesOf(ticket), replacement);
}

const coordinatesOf = ({ repositoryAddresses }: GitWorkItem): readonly string[] =>
  repositoryAddresses.map(({ coordinate }) => coordinate);
const firstRelay = ({ relays }: GitWriter): string => relays[0] ?? '';

async function publish(writer: GitWriter, coordinates: readonly string[], template: GitTemplate): Promise<void> {
  await send(writer, coordinates, await sign(writer, template));
}

async function sign({ relays, user }: GitWriter, template: GitTemplate, createdAt?: number): Promise<NostrEvent> {
  if (!user) throw new Error(translate(MESSAGES.signIn));
  if (relays.length === 0) throw new Error(translate(MESSAGES.noRelays));
  await relayTimeSettled();
  const event = await user.signer.signEvent(completeTemplate(template, createdAt ?? nowSeconds()));
  if (event.pubkey !== user.pubkey) throw new Error(translate(MESSAGES.wrongAccount));
  return event;
}

/** One relay is enough, as some of those in a repository's announcement may be gone for good. */
async function send(
  { eventStore, nostr, relays, user }: GitWriter,
  coordinates: readonly string[],
  event: NostrEvent,
): Promise<void> {
  await recordOwnEventId(event.id);
  await Promise.allSettled([
    eventStore.then(async (store) => store.event(event)),
    enqueueOutbox(event, undefined, relays),
  ]);
  const scopes = coordinates.map(gitScope);
  announceWireScopes(isGitTicketKind(event.kind) ? [...scopes, ...coordinates.map(gitRootsScope)] : scopes);
  const { accepted } = await deliverEvent(nostr, event, { relays }, publishTimeoutFor(user?.method));
  if (accepted.length > 0) return;
  toast({ title: translate(MESSAGES.queued), description: translate(MESSAGES.queuedDescription) });
}
