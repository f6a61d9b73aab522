// Decrypts the private parts of an account's setup. A part that can't be decrypted can't be adopted or merged, so
// restoring and copying a setup call this before they write anything.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import {
  openSettingsDocEditions,
  type SettingsDocVersion,
} from '#src/accounts/settings/documents/read-settings-doc.ts';
import { SETTINGS_DOC_NAMES, type SettingsDocName } from '#src/accounts/settings/keys/settings-keyring.ts';
import { readInviteCopy } from '#src/community/admin/invites/creator-invite-copy.ts';
import { type InviteReading, readInvites } from '#src/community/admin/invites/creator-invite-list.ts';
import { fetchCommunityListFragments } from '#src/community/sync/list/fetch-fragments.ts';
import { heldFragmentCount } from '#src/community/sync/list/fragment-set.ts';
import { wasPublishedBefore } from '#src/community/sync/list/mutate-community-list.ts';
import type { DmIndexEntry } from '#src/dm/index/index-entries.ts';
import { readDmConversationIndex } from '#src/dm/index/sync-index.ts';
import { readGifDocs } from '#src/personal/gifs/favorite-gifs-docs.ts';
import type { FavoriteGifEntry } from '#src/personal/gifs/merge-favorite-gifs.ts';
import type { SetupAccess } from './copy-setup.ts';

/** The default messages for copying a setup. */
export const SETUP_UNREADABLE = messageDescriptorMap({
  communities: {
    id: 'usePublishPortableSetup.communityDecryptFailed',
    defaultMessage: 'Your encrypted community list could not be decrypted; nothing was published',
  },
  fragments: {
    id: 'usePublishPortableSetup.fragmentsMissing',
    defaultMessage:
      'Only {found} of {declared} parts of the list of your communities were found, so nothing was published. Try again later.',
  },
  dmIndex: {
    id: 'usePublishPortableSetup.dmIndexDecryptFailed',
    defaultMessage: 'An existing DM conversation index document could not be decrypted',
  },
  gifs: {
    id: 'usePublishPortableSetup.gifFavoritesDecryptFailed',
    defaultMessage: 'The GIF favorites document could not be decrypted',
  },
});

/** The messages for the user when a part can't be decrypted. Parts without a message aren't checked. */
export interface SetupFailures {
  readonly communities: MessageDescriptor;
  /** With the values `found` and `declared`. */
  readonly fragments: MessageDescriptor;
  /** This device knows of a list, but no relay has one any more. */
  readonly communitiesAbsent?: MessageDescriptor;
  readonly invites: MessageDescriptor;
  readonly invitesAbsent?: MessageDescriptor;
  readonly dmIndex: MessageDescriptor;
  readonly gifs: MessageDescriptor;
  /** With the `name` of the document. */
  readonly settings?: MessageDescriptor;
}

export interface OpenedSetup {
  /** By name, newest version first. */
  readonly docs: ReadonlyMap<SettingsDocName, readonly SettingsDocVersion[]>;
  readonly dmIndex: readonly (readonly DmIndexEntry[])[];
  readonly gifs: readonly FavoriteGifEntry[];
  readonly invites: InviteReading;
  /** The number of events that contain the list of communities. */
  readonly fragmentCount: number;
}

/** `events` are those of the account's relays. Rejects with the message of the first part that can't be decrypted. */
export async function openSetup(
  access: SetupAccess,
  events: readonly NostrEvent[],
  failures: SetupFailures,
): Promise<OpenedSetup> {
  const { keys, store, user } = access;
  const { pubkey, signer } = user;
  const docs = new Map<SettingsDocName, readonly SettingsDocVersion[]>();
  for (const name of failures.settings ? SETTINGS_DOC_NAMES : []) {
    const versions = await openSettingsDocEditions({ store, signer, pubkey, keys }, name, events);
    if (!versions) throw new Error(translate(failures.settings!, { name }));
    docs.set(name, versions);
  }
  const dmIndex = await readDmConversationIndex(events, access);
  if (dmIndex.isUnreadable) throw new Error(translate(failures.dmIndex));
  const gifs = await readGifDocs({ signer, pubkey, keys }, events);
  if (gifs.heads.some((head) => head && !head.entries)) throw new Error(translate(failures.gifs));
  const [invites, fragmentCount] = await Promise.all([
    openInvites(access, failures),
    openCommunities(access, failures),
  ]);
  return { docs, dmIndex: dmIndex.sets, gifs: gifs.entries, invites, fragmentCount };
}

async function openInvites(access: SetupAccess, failures: SetupFailures): Promise<InviteReading> {
  const reading = await readInvites(access);
  if (reading.isUnreadable) throw new Error(translate(failures.invites));
  if (failures.invitesAbsent && reading.newestCreatedAt === 0) {
    const copy = await readInviteCopy(access.user.pubkey);
    if (copy.newestCreatedAt > 0) throw new Error(translate(failures.invitesAbsent));
  }
  return reading;
}

async function openCommunities({ pool, relays, user }: SetupAccess, failures: SetupFailures): Promise<number> {
  const { set, unreadable } = await fetchCommunityListFragments(pool, user, relays);
  if (unreadable) throw new Error(translate(failures.communities));
  if (set && !set.complete) {
    const found = heldFragmentCount(set);
    throw new Error(translate(failures.fragments, { found, declared: set.declared }));
  }
  if (!set && failures.communitiesAbsent && (await wasPublishedBefore({ user }))) {
    throw new Error(translate(failures.communitiesAbsent));
  }
  return set?.declared ?? 0;
}
