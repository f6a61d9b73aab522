import { isTooLargeError } from '#src/core/contracts/errors.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { changeList, evenIfQueued, ListUnreadError } from '../own/change-list.ts';
import { isNewerReplaceable } from '../own/editions.ts';
import { readPrivateTags } from '../own/private-tags.ts';
import { sealPrivateTags } from '../own/seal-private-tags.ts';
import type { ListAccess } from '../own/read-list.ts';
import { keepRefusedEdition } from './keep-refused-edition.ts';
import { loadMuteListCopy, saveMuteListCopy } from './mute-list-copy.ts';
import { MUTE_LIST_KIND, mutedPubkeysOf, type MuteListEdit, type MuteListTags } from './mute-list.ts';

const MESSAGES = messageDescriptorMap({
  loadFailed: {
    id: 'useMuteList.loadFailed',
    defaultMessage: "Couldn't load your existing block list. Not saving, to avoid losing it.",
  },
  readFailed: {
    id: 'useMuteList.readFailed',
    defaultMessage: "Couldn't read your existing block list. Not saving, to avoid losing it.",
  },
});

export const NO_NIP44 = {
  id: 'useMuteList.noNip44',
  defaultMessage: "Your way of signing in can't encrypt the block list.",
};

/**
 * Changes the blocked users and stores them on the device. Resolves to `undefined` when there was nothing to change. A
 * signed list that still waits for its relays counts as changed.
 */
export async function updateMuteList(
  access: ListAccess,
  edit: MuteListEdit,
): Promise<{ readonly pubkeys: readonly string[]; readonly event: NostrEvent } | undefined> {
  const { pubkey, signer } = access.user;
  let pubkeys: readonly string[] = [];
  const change = changeList(access, {
    kind: MUTE_LIST_KIND,
    unconfirmed: MESSAGES.loadFailed,
    edit: async (reading) => {
      const { newest } = reading;
      if (newest?.content && !signer.nip44) throw new Error(translate(NO_NIP44));
      const tags = await readForEdit(newest, signer);
      await keepRefusedEdition(pubkey, reading, mutedPubkeysOf(tags));
      if (await isNewerKnown(pubkey, newest)) throw new ListUnreadError(translate(MESSAGES.loadFailed));
      const next = edit(tags);
      if (!next) return undefined;
      pubkeys = mutedPubkeysOf(next);
      // If there was a private part before, removing it would reveal that no one is blocked any more.
      const hasContent = next.privateTags.length > 0 || Boolean(newest?.content);
      const content = hasContent ? await sealPrivateTags(next.privateTags, access.user, NO_NIP44, newest?.content) : '';
      return { tags: next.publicTags, content, privateTags: next.privateTags, isMarked: true };
    },
    keep: (event) => saveMuteListCopy(pubkey, pubkeys, event),
  });
  const event = await evenIfQueued(change);
  return event && { pubkeys, event };
}

/** Rejects with a `TooLargeError` if the list is too long for the remote signer, which then can't read it either. */
async function readForEdit(newest: Rumor | undefined, signer: Signer): Promise<MuteListTags> {
  const part = await readPrivateTags(newest, signer).catch((error: unknown) => {
    throw isTooLargeError(error) ? error : new ListUnreadError(translate(MESSAGES.readFailed), { cause: error });
  });
  if (!part) throw new ListUnreadError(translate(MESSAGES.readFailed));
  return { publicTags: newest?.tags ?? [], privateTags: part.tags };
}

/** Whether this device remembers a newer edition than the relays and the event store have. */
async function isNewerKnown(pubkey: string, newest: Rumor | undefined): Promise<boolean> {
  const { version, pubkeys } = await loadMuteListCopy(pubkey);
  return version ? isNewerReplaceable(version, newest) : !newest && pubkeys.length > 0;
}
