import { useMutation, useQueryClient } from '@tanstack/react-query';
import type { Signer } from '#src/core/contracts/signer.ts';
import { messageDescriptorMap, type MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { useListAccess } from '../own/use-list-access.ts';
import { MUTE_LISTS_KEY, type MuteListData, muteListKey } from './load-mute-list.ts';
import { loadMuteListCopy } from './mute-list-copy.ts';
import { withBlocked, withoutBlocked, type MuteListEdit } from './mute-list.ts';
import { NO_NIP44, updateMuteList } from './update-mute-list.ts';

const MESSAGES = messageDescriptorMap({
  loginToBlock: { id: 'useMuteList.loginToBlock', defaultMessage: 'You must be logged in to block someone.' },
  loginToUnblock: { id: 'useMuteList.loginToUnblock', defaultMessage: 'You must be logged in to unblock someone.' },
});

interface MuteListChange {
  readonly signedOut: MessageDescriptor;
  /** Throws when the signer can't make this change at all. */
  readonly requireSigner?: (signer: Signer) => void;
  readonly edit: (pubkey: string) => MuteListEdit;
  /** What the screens show until the list is published. */
  readonly preview: (pubkeys: readonly string[], pubkey: string) => readonly string[];
}

const BLOCK: MuteListChange = {
  signedOut: MESSAGES.loginToBlock,
  requireSigner: ({ nip44 }) => {
    if (!nip44) throw new Error(translate(NO_NIP44));
  },
  edit: withBlocked,
  preview: (pubkeys, pubkey) => [...new Set([...pubkeys, pubkey])],
};
const UNBLOCK: MuteListChange = {
  signedOut: MESSAGES.loginToUnblock,
  edit: withoutBlocked,
  preview: (pubkeys, pubkey) => pubkeys.filter((muted) => muted !== pubkey),
};

/** Blocks the user with this public key. They are hidden immediately. */
export const useBlockMutation = () => useMuteListMutation(BLOCK);
export const useUnblockMutation = () => useMuteListMutation(UNBLOCK);

function useMuteListMutation({ signedOut, requireSigner, edit, preview }: MuteListChange) {
  const access = useListAccess();
  const queryClient = useQueryClient();
  const queryKey = muteListKey(access?.user.pubkey, access?.relays);
  /** Otherwise the result of one change would undo what screens already show of the next one. */
  const isLastChange = () => queryClient.isMutating({ mutationKey: MUTE_LISTS_KEY }) === 1;
  return useMutation({
    mutationKey: MUTE_LISTS_KEY,
    networkMode: 'always',
    mutationFn: async (pubkey: string) => {
      if (!access) throw new Error(translate(signedOut));
      requireSigner?.(access.user.signer);
      const updated = await updateMuteList(access, edit(pubkey));
      if (!updated || !isLastChange()) return;
      const { pubkeys } = updated;
      queryClient.setQueryData<MuteListData>(queryKey, { pubkeys, wireReady: false, configReady: true });
    },
    onMutate: async (pubkey) => {
      if (!access) return {};
      await queryClient.cancelQueries({ queryKey });
      const before = queryClient.getQueryData<MuteListData>(queryKey);
      const known = before ?? {
        pubkeys: (await loadMuteListCopy(access.user.pubkey)).pubkeys,
        wireReady: false,
        configReady: false,
      };
      queryClient.setQueryData<MuteListData>(queryKey, { ...known, pubkeys: preview(known.pubkeys, pubkey) });
      return { before };
    },
    onError: (_error, _pubkey, context) => {
      if (context?.before) queryClient.setQueryData(queryKey, context.before);
      else if (access) void queryClient.resetQueries({ queryKey });
    },
    onSettled: () => {
      // Not awaited, because the user already has the result.
      if (isLastChange()) void queryClient.invalidateQueries({ queryKey: MUTE_LISTS_KEY });
    },
  });
}
