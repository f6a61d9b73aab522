import type { Rumor } from '#src/core/contracts/events.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { isGitIndexRelay } from '#src/core/config/relays.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { parseGitWorkItem } from '#src/core/nostr/git-tickets.ts';
import type { RepositoryAddress } from '#src/core/nostr/repository-address.ts';
import type { GitAttachment } from '#src/community/protocol/rules/channel-git.ts';
import type { LeveledCommunitySub } from '../config/types.ts';
import type { NativeGitSub } from './types.ts';

export interface AttachedRepository {
  readonly address: RepositoryAddress;
  readonly attachments: readonly (GitAttachment & { readonly communityId: string; readonly channelId: string })[];
}

/** The repositories attached to channels that notify about everything, sorted by address. */
export function attachedRepositories(subs: readonly LeveledCommunitySub[]): AttachedRepository[] {
  const loud = subs.filter(({ mentionOnly, muted }) => !mentionOnly && !muted);
  const attachments = loud.flatMap(({ channelId, communityId, gitAttachments }) =>
    gitAttachments.map((attachment) => ({ ...attachment, communityId, channelId })),
  );
  const byAddress = Map.groupBy(attachments, ({ address }) => address.coordinate);
  return [...byAddress.keys()].toSorted().map((coordinate) => {
    const group = byAddress.get(coordinate)!;
    return { address: group[0]!.address, attachments: group };
  });
}

export const nativeGitSub = ({ address, attachments }: AttachedRepository, events: readonly Rumor[]): NativeGitSub => ({
  address: address.coordinate,
  relays: [...new Set(attachments.flatMap(({ relayHints }) => relayHints))]
    .filter((relay) => !isGitIndexRelay(relay))
    .toSorted(),
  owner: address.owner,
  maintainers: maintainersOf(
    events.find(({ pubkey, tags }) => pubkey === address.owner && tagValue(tags, 'd') === address.identifier),
  ),
  attachments: attachments.map(({ attachedAt, channelId, communityId, detachedAt }) => ({
    communityId,
    channelId,
    attachedAt,
    ...(detachedAt !== undefined && { detachedAt }),
  })),
  ticketRoots: events.flatMap((event) => {
    const ticket = parseGitWorkItem(event);
    const isOwn = ticket?.repositoryAddresses[0]?.coordinate === address.coordinate;
    return isOwn ? { id: ticket.id, author: ticket.author, kind: ticket.kind } : [];
  }),
});

const maintainersOf = (announcement: Rumor | undefined): string[] =>
  (announcement?.tags ?? []).flatMap(([name, ...people]) => (name === 'maintainers' ? people.filter(isHex64) : []));
