// Builds the live subscription's requests for the repositories of channels.
import { groupBy } from '#src/core/group-by.ts';
import type { ChannelId, CommunityId, RelayUrl } from '#src/core/contracts/ids.ts';
import { GIT_CI_KINDS, GIT_COMMENT_KIND, GIT_ROOT_KINDS } from '#src/core/nostr/git-kinds.ts';
import { findAttachedRepository, type GitWorkItem } from '#src/core/nostr/git-tickets.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { isGitIndexRelay } from '#src/core/config/relays.ts';
import { isPrivateHost } from '#src/core/urls/private-host.ts';
import type { FollowedTickets, WireRepository } from '#src/core/wire/git/read-ticket-roots.ts';
import { answerFilters, inRequests } from '#src/core/wire/git/read-tickets.ts';
import type { WireInput } from '#src/core/wire/types.ts';
import { channelGitRepositories, type GitAttachment } from '#src/community/protocol/rules/channel-git.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';

interface FollowedAttachment extends GitAttachment {
  readonly channelId: ChannelId;
  readonly communityId: CommunityId;
  /** Whether the channel shows the repository's activity. */
  readonly showsActivity: boolean;
}

export interface FollowedRepository extends WireRepository {
  readonly attachments: readonly FollowedAttachment[];
}

/** Only a few guest connections may stay open. */
const MAX_LIVE_RELAYS = 6;

/** The repositories that are attached to some channel now, ordered by their addresses. */
export function followedRepositories(
  channels: readonly { readonly channel: CommunityChannel; readonly communityIdHex: CommunityId }[],
  showsActivity: (channel: CommunityChannel) => boolean,
): readonly FollowedRepository[] {
  const attachments = channels.flatMap(({ channel, communityIdHex: communityId }) =>
    channelGitRepositories(channel).map((attachment) => ({
      ...attachment,
      channelId: channel.idHex,
      communityId,
      showsActivity: showsActivity(channel),
    })),
  );
  const byCoordinate = groupBy(attachments, ({ address }) => address.coordinate);
  return [...byCoordinate.keys()].toSorted().flatMap((coordinate) => {
    const matching = byCoordinate.get(coordinate) ?? [];
    const open = matching.filter(({ detachedAt }) => detachedAt === undefined);
    if (!open[0]) return [];
    return { address: open[0].address, attachments: matching, relays: activityRelays(open).toSorted() };
  });
}

/** The relays come from repository announcements, which anybody can publish, so private addresses are excluded. */
export const activityRelays = (attachments: readonly Pick<GitAttachment, 'relayHints'>[]): RelayUrl[] =>
  [...new Set(attachments.flatMap(({ relayHints }) => relayHints))].filter(
    (relay) => !isGitIndexRelay(relay) && !isPrivateHost(relay),
  );

export function gitWireInputs(
  repositories: readonly FollowedRepository[],
  { authors, roots }: FollowedTickets,
): WireInput[] {
  return liveRelays(repositories).map((relay) => {
    const here = repositories.filter(({ relays }) => relays.includes(relay));
    const coordinates = here.map(({ address }) => address.coordinate);
    const attached = new Set(coordinates);
    const since = Math.min(...here.flatMap(({ attachments }) => attachments.map(({ attachedAt }) => attachedAt)));
    const tickets = roots.filter((root) => findAttachedRepository(root, attached)).toSorted(byId);
    return {
      relay,
      asGuest: true,
      filters: [
        { kinds: GIT_ROOT_KINDS, '#a': coordinates },
        { kinds: GIT_CI_KINDS, '#a': coordinates, since },
        ...(authors.length > 0 ? [{ kinds: [DELETION_KIND], authors, '#k': [String(GIT_COMMENT_KIND)] }] : []),
        ...inRequests(tickets).flatMap((slice) => {
          const begunSecs = Math.min(...slice.map(({ createdAt }) => createdAt));
          return answerFilters(slice.map(({ id }) => id)).map((filter) => ({
            ...filter,
            since: begunSecs,
            limit: MAX_ANSWERS,
          }));
        }),
      ],
    };
  });
}

const MAX_ANSWERS = 4_000;
const byId = (a: GitWorkItem, b: GitWorkItem): number => (a.id < b.id ? -1 : 1);

/**
 * Chooses relays so that each repository has at least one if possible, and prefers relays with the most repositories.
 */
function liveRelays(repositories: readonly FollowedRepository[]): RelayUrl[] {
  const chosen: RelayUrl[] = [];
  const left = new Set(repositories.flatMap(({ relays }) => relays).toSorted());
  while (chosen.length < MAX_LIVE_RELAYS && left.size > 0) {
    const isMissing = ({ relays }: FollowedRepository) => !relays.some((relay) => chosen.includes(relay));
    const countOf = (relay: RelayUrl) =>
      repositories.filter((one) => one.relays.includes(relay)).length +
      repositories.length * repositories.filter((one) => one.relays.includes(relay) && isMissing(one)).length;
    const best = [...left].reduce((a, b) => (countOf(b) > countOf(a) ? b : a));
    left.delete(best);
    chosen.push(best);
  }
  return chosen.toSorted();
}
