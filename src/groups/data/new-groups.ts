// A group is created in two steps: relays first make an open one without a name, and then accept its settings. If the
// page closes in between, the next one sends them.
import type { QueryClient } from '@tanstack/react-query';
import type { GroupListAction } from '#src/accounts/lists/groups/group-list.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { NEW_GROUPS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import type { Publisher } from '#src/core/publish/publish-event.ts';
import { isSilence } from '#src/core/relay/relay-rejection-text.ts';
import { relayInfoSoon } from '#src/core/relay/use-relay-info.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { translate } from '#src/i18n/translate.ts';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { EDIT_GROUP_KIND } from '../model/group-kinds.ts';
import { type GroupMetadataPatch, groupMetadataTags } from '../model/group-metadata-tags.ts';
import { relayKeyOf } from '../model/relay-key.ts';
import { readGroupMetadata } from './read-group-metadata.ts';
import { writeToGroup } from './write-to-group.ts';

const SETTINGS_REFUSED = {
  id: 'newGroups.settingsRefused',
  defaultMessage: 'The server refused the settings of your new channel “{name}”',
};

interface NewGroup {
  /** The account that creates it. */
  readonly pubkey: string;
  readonly relay: RelayUrl;
  readonly id: string;
  readonly patch: GroupMetadataPatch;
}

const unfinished = new KvPrefixMap<NewGroup>({ prefix: NEW_GROUPS_PREFIX });

// Begins with the account, so that the record is removed with its data.
const keyOf = ({ id, pubkey, relay }: NewGroup): string => `${pubkey}:${id}:${relay}`;

export const noteNewGroup = (group: NewGroup): void => unfinished.set(keyOf(group), group);
export const forgetNewGroup = (group: NewGroup): void => unfinished.delete(keyOf(group));

interface Finishing extends Publisher {
  readonly queryClient: QueryClient;
  readonly changeList: (action: GroupListAction) => Promise<unknown>;
}

/** Finishes the groups that an earlier page has left. Never rejects. The next start repeats what wasn't answered. */
export async function finishNewGroups(access: Finishing): Promise<void> {
  await unfinished.ready();
  const groups = unfinished.ids().flatMap((key) => unfinished.get(key) ?? []);
  const own = groups.filter(({ pubkey }) => pubkey === access.user?.pubkey);
  await Promise.allSettled(own.map((group) => finish(access, group)));
}

async function finish({ changeList, queryClient, ...publisher }: Finishing, group: NewGroup): Promise<void> {
  const { id, patch, relay } = group;
  const relayKey = relayKeyOf(await relayInfoSoon(queryClient, relay));
  const created = await readGroupMetadata(publisher.nostr.relay(relay), id, relayKey);
  const name = created && tagValue(created.tags, 'name');
  // If it has a name by now, others may have changed more of it.
  if (created && (!name || name === id)) {
    const tags = [['h', id], ...groupMetadataTags(patch, created)];
    await writeToGroup(publisher, relay, { kind: EDIT_GROUP_KIND, content: '', tags }).catch((error: Error) => {
      if (!error.cause || isSilence(error.cause)) throw error; // Not signed, or not answered.
      // The user can change the settings in the group itself, or delete it.
      toastFailure(translate(SETTINGS_REFUSED, { name: patch.name ?? id }), error);
    });
  }
  if (created) await changeList({ type: 'add-group', ref: { id, relay } });
  forgetNewGroup(group);
}
