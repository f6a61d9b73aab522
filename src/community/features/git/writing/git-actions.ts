// What members do in the repositories of their channels: signed, public, and on its way until some relay has it.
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
import { deleteOutboxRecord, enqueueOutbox } from '#src/core/publish/outbox.ts';
import { completeTemplate } from '#src/core/publish/publish-event.ts';
import { publishTimeoutFor } from '#src/core/publish/publish-to-relay-set.ts';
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
  /** Where the activity of the repository is published. */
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

/** A comment in the place of the old one. Its files stay as long as the text names them. */
export async function editTicketComment(
  writer: GitWriter,
  ticket: GitWorkItem,
  comment: Rumor,
  content: string,
): Promise<void> {
  if (content === comment.content) return;
  const media = comment.tags.filter((tag) => [...parseImetaTags([tag]).keys()].some((url) => content.includes(url)));
  // Without it, going back to an earlier text would bring back the id that was deleted with that.
  const edited = ['edited', String(nowSeconds()), comment.id];
  const next = buildGitCommentEvent(ticket, content, firstRelay(writer), [...media, edited]);
  // Whoever refuses one of the two keeps the comment as it was.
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

/** Strangers name the relays, and some are gone for good: one that has it is enough. */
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
  if (accepted.length > 0) await deleteOutboxRecord(event.id).catch(() => {}); // It is sent once more then.
  else toast({ title: translate(MESSAGES.queued), description: translate(MESSAGES.queuedDescription) });
}
