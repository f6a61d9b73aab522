// Runs in a page with a signed-in user, and performs the community actions that the UI offers.
import { QueryClient } from '@tanstack/react-query';
import { getCurrentUser } from '#src/accounts/login/current-user.ts';
import { DEFAULT_COMMUNITY_RELAYS } from '#src/core/config/relays.ts';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { arrangeChannels } from '#src/community/admin/channels/arrange-channels.ts';
import { deleteChannel, publiciseChannel, renameChannel } from '#src/community/admin/channels/change-channel.ts';
import { createChannel } from '#src/community/admin/channels/create-channel.ts';
import { nameCategory } from '#src/community/admin/channels/file-channels.ts';
import { privatiseChannel } from '#src/community/admin/channels/privatise-channel.ts';
import { createCommunity } from '#src/community/admin/create/create-community.ts';
import { createInviteLink } from '#src/community/admin/invites/create-invite-link.ts';
import { revokeInviteLink } from '#src/community/admin/invites/revoke-invite-links.ts';
import { joinFromInvite } from '#src/community/admin/join/join-from-invite.ts';
import { setOverwrite } from '#src/community/admin/roles/edits/ranked-edits.ts';
import type { OpenCommunityAccess } from '#src/community/admin/use-community-change.ts';
import { buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { buildCommunityChannelList } from '#src/community/sync/channels/build-channel-list.ts';
import { foldControlPlaneExhaustive } from '#src/community/sync/control/fold-whole-control.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import { readDeviceCopy } from '#src/community/sync/list/device-copy.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { mutateCommunityList } from '#src/community/sync/list/mutate-community-list.ts';
import type { CommunityListAction } from '#src/community/sync/list/types.ts';

const relaySets = {
  poolReadRelays: DEFAULT_COMMUNITY_RELAYS,
  preferredReadRelays: DEFAULT_COMMUNITY_RELAYS,
  poolWriteRelays: DEFAULT_COMMUNITY_RELAYS,
  poolSearchRelays: [],
};
const pool = new RoutedRelayPool({ relaySets });
const queryClient = new QueryClient();

function openList() {
  const { user } = getCurrentUser();
  if (!user) throw new Error('Nobody is signed in');
  const list = { pool, queryClient, relays: DEFAULT_COMMUNITY_RELAYS, user };
  return { ...list, changeList: (action: CommunityListAction) => mutateCommunityList(list, action) };
}

/** The community with everything that the relays hold, as on a page that has been open for a while. */
async function openAccess(communityId: CommunityId): Promise<OpenCommunityAccess> {
  const list = openList();
  const copy = await readDeviceCopy(list.user.pubkey);
  const entry = copy?.list.entries.find(({ community_id }) => community_id === communityId);
  const community = entry && communityFromEntry(entry);
  if (!community) throw new Error('This account is not in the community');
  await foldControlPlaneExhaustive(pool, community);
  return { ...list, community };
}

/** Publishes a new channel name without the UI's permission check. */
async function forgeChannelName(
  { community, user }: OpenCommunityAccess,
  { channelIdHex, name }: { readonly channelIdHex: ChannelId; readonly name: string },
): Promise<void> {
  const read = await foldControlPlaneExhaustive(pool, community);
  const fields = nextEditionFields(read!.folded, community.id, user.pubkey, channelIdHex);
  const edition = buildChannelEdition(parseHex32(channelIdHex), { name, private: false }, fields);
  await publishControlEdition(pool, community, user.signer, edition);
}

/** The names of the channels that this account sees, in order. */
async function listChannels({ community }: OpenCommunityAccess): Promise<readonly string[]> {
  const read = await foldControlPlaneExhaustive(pool, community);
  return buildCommunityChannelList(community, read?.folded).map(({ name }) => name);
}

const ACTIONS = {
  arrangeChannels,
  createChannel,
  createInviteLink,
  deleteChannel,
  forgeChannelName,
  listChannels,
  nameCategory,
  privatiseChannel,
  publiciseChannel,
  renameChannel,
  revokeInviteLink,
  setOverwrite,
};
type Actions = typeof ACTIONS;
export type ActionName = keyof Actions;
export type ActionInput<Name extends ActionName> = Parameters<Actions[Name]>[1];
export type ActionResult<Name extends ActionName> = Awaited<ReturnType<Actions[Name]>>;

const found = async (name: string): Promise<CommunityId> =>
  (await createCommunity(openList(), { name, relays: DEFAULT_COMMUNITY_RELAYS })).communityId;

const join = async (url: string): Promise<string> =>
  (await joinFromInvite({ ...openList(), fallbackRelays: [] }, { invite: parseInviteLink(url)! })).name;

async function act<Name extends ActionName>(
  communityId: CommunityId,
  name: Name,
  input: ActionInput<Name>,
): Promise<ActionResult<Name>> {
  const action = ACTIONS[name] as (access: OpenCommunityAccess, input: unknown) => Promise<unknown>;
  return (await action(await openAccess(communityId), input)) as ActionResult<Name>;
}

export interface CommunityTools {
  readonly act: typeof act;
  readonly found: typeof found;
  readonly join: typeof join;
}

declare global {
  var communityTools: CommunityTools | undefined;
}
globalThis.communityTools = { act, found, join };
