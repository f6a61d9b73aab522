/*
 * Applies one action to the account's group list and publishes the result. changeList supplies the
 * newest edition to edit, which opens its tags, applies the action and returns the tags and
 * content of the next edition; keep stores the readable result on the device. Edit throws rather
 * than build on a list that it can't read or that isn't confirmed as stored, because a new edition
 * replaces the old one whole.
 */
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { changeList, evenIfQueued } from '../own/change-list.ts';
import { sealPrivateTags } from '../own/seal-private-tags.ts';
import type { ListAccess } from '../own/read-list.ts';
import { readCachedGroupList, saveGroupListCopy } from './group-list-copy.ts';
import {
  applyGroupListAction,
  GROUP_LIST_KIND,
  parseGroupListTags,
  splitGroupListTags,
  type GroupList,
  type GroupListAction,
} from './group-list.ts';
import { openGroupListTags } from './load-group-list.ts';

const MESSAGES = messageDescriptorMap({
  noRelay: {
    id: 'useUserGroupList.noRelay',
    defaultMessage: 'You have no relay that could keep the list of your servers.',
  },
  unconfirmed: {
    id: 'useUserGroupList.unconfirmed',
    defaultMessage: "Your relays didn't send the list of your servers, so nothing was saved. Try again later.",
  },
  loadFailed: {
    id: 'useUserGroupList.loadFailed',
    defaultMessage: "Couldn't load your current server list from the network; not saving to avoid wiping it.",
  },
  decryptFailed: {
    id: 'useUserGroupList.decryptFailed',
    defaultMessage: "Couldn't read your existing list (decryption failed); not saving to avoid data loss.",
  },
  noNip44: { id: 'useUserGroupList.noNip44', defaultMessage: "Your way of signing in can't encrypt this list" },
});

/** Rejects with a `PublishQueuedError` only when a server was removed and some relays still have the old list. */
export async function changeGroupList(access: ListAccess, action: GroupListAction): Promise<NostrEvent> {
  const { pubkey, signer } = access.user;
  if (access.relays.length === 0) throw new Error(translate(MESSAGES.noRelay));
  // Filled by edit and read by keep, so that the parsed lists are saved next to the event built
  // from them.
  let list: GroupList = { groups: [], servers: [] };
  const change = changeList(access, {
    kind: GROUP_LIST_KIND,
    unconfirmed: MESSAGES.unconfirmed,
    known: async () => (await readCachedGroupList(pubkey))?.event,
    edit: async ({ isStored, newest }) => {
      if (newest && !isStored) throw new Error(translate(MESSAGES.loadFailed));
      const tags = await openGroupListTags(newest, signer);
      if (!tags) throw new Error(translate(MESSAGES.decryptFailed));
      list = applyGroupListAction(parseGroupListTags([...tags.publicTags, ...tags.privateTags]), action);
      // A list without a private part was made public deliberately.
      const isPrivate = !newest || newest.content !== '';
      const { publicTags, privateTags } = splitGroupListTags(tags, list, isPrivate);
      // Once the list has had a private part, the content is sealed again even when the last
      // private tag goes. An empty content would mark the list as public for the next edit, and
      // servers added then would be published openly.
      const hasContent = privateTags.length > 0 || Boolean(newest?.content);
      const content = hasContent ? await sealPrivateTags(privateTags, access.user, MESSAGES.noNip44) : '';
      return { tags: publicTags, content, privateTags };
    },
    keep: (event) => saveGroupListCopy(pubkey, { event, ...list }),
  });
  // For the other actions, evenIfQueued turns a queued publish into a success.
  return action.type === 'remove-server' ? change : evenIfQueued(change);
}
