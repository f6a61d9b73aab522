import { nowSeconds } from '#src/core/clock.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { parseRepositoryAddress, type RepositoryAddress } from '#src/core/nostr/repository-address.ts';
import { translate } from '#src/i18n/translate.ts';
import {
  channelGitRepositories,
  type GitAttachment,
  setChannelGitRepositories,
} from '#src/community/protocol/rules/channel-git.ts';
import type { CommunityAccess } from '../community-access.ts';
import { requireChannel, requireChannelManager } from './channel-rights.ts';
import { editChannel } from './edit-channel.ts';
import { readableChannelMetadata } from './plan-channel-edition.ts';

const INVALID_ADDRESS = {
  id: 'useCommunityActions.repositoryAddressInvalid',
  defaultMessage: 'Repository address must be a canonical 30617 coordinate.',
};

export interface RepositoryInput {
  /** The repository's coordinate. */
  readonly address: string;
  /** Relays that have the repository's activity. */
  readonly relayHints: readonly string[];
}

/** The attachment of a repository to a channel, starting at `attachedAt`. */
export const newAttachment = ({ address, relayHints }: RepositoryInput, attachedAt: number): GitAttachment => ({
  address: requireRepository(address),
  relayHints: normalizeRelayList(relayHints),
  attachedAt,
});

/** Does nothing if the repository is already attached. */
export async function attachRepository(
  access: CommunityAccess,
  { channelIdHex, ...repository }: RepositoryInput & { readonly channelIdHex: ChannelId },
): Promise<void> {
  const attachment = newAttachment(repository, nowSeconds());
  await changeRepositories(access, channelIdHex, attachment.attachedAt, (attachments) =>
    attachments.some(isOpen(attachment.address)) ? undefined : [...attachments, attachment],
  );
}

/** The repository's earlier activity still belongs to the channel. */
export async function detachRepository(
  access: CommunityAccess,
  { address, channelIdHex }: { readonly channelIdHex: ChannelId; readonly address: string },
): Promise<void> {
  const isDetached = isOpen(requireRepository(address));
  const nowSecs = nowSeconds();
  await changeRepositories(access, channelIdHex, nowSecs, (attachments) =>
    attachments.map((attachment) =>
      isDetached(attachment) ? { ...attachment, detachedAt: Math.max(nowSecs, attachment.attachedAt) } : attachment,
    ),
  );
}

function requireRepository(coordinate: string): RepositoryAddress {
  const address = parseRepositoryAddress(coordinate);
  if (!address) throw new Error(translate(INVALID_ADDRESS));
  return address;
}

const isOpen =
  ({ coordinate }: RepositoryAddress) =>
  ({ address, detachedAt }: GitAttachment): boolean =>
    address.coordinate === coordinate && detachedAt === undefined;

/** The edition gets the date of the attachment or detachment. Does nothing if `change` returns `undefined`. */
const changeRepositories = (
  access: CommunityAccess,
  channelId: ChannelId,
  createdAtSecs: number,
  change: (attachments: readonly GitAttachment[]) => readonly GitAttachment[] | undefined,
): Promise<boolean> =>
  editChannel(access, channelId, (state) => {
    requireChannelManager(state, access.user.pubkey);
    const metadata = readableChannelMetadata(access.community, requireChannel(state, channelId));
    const attachments = change(channelGitRepositories(metadata));
    if (!attachments) return undefined;
    return { createdAtSecs, metadata: (current) => setChannelGitRepositories(current, attachments) };
  });
