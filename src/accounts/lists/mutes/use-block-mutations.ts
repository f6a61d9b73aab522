import { useMutation, useQueryClient } from '@tanstack/react-query';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { useListAccess } from '../own/use-list-access.ts';
import { changeBlock } from './change-block.ts';
import { MUTE_LISTS_KEY } from './load-mute-list.ts';
import { showMuteList } from './show-mute-list.ts';
import { NO_NIP44 } from './update-mute-list.ts';

const MESSAGES = messageDescriptorMap({
  loginToBlock: { id: 'useMuteList.loginToBlock', defaultMessage: 'You must be logged in to block someone.' },
  loginToUnblock: { id: 'useMuteList.loginToUnblock', defaultMessage: 'You must be logged in to unblock someone.' },
});

/** Blocks the user with this public key. They are hidden immediately. */
export const useBlockMutation = () => useMuteListMutation(true);
export const useUnblockMutation = () => useMuteListMutation(false);

function useMuteListMutation(isBlocked: boolean) {
  const access = useListAccess();
  const queryClient = useQueryClient();
  return useMutation({
    mutationKey: MUTE_LISTS_KEY,
    networkMode: 'always',
    mutationFn: async (pubkey: string) => {
      if (!access) throw new Error(translate(isBlocked ? MESSAGES.loginToBlock : MESSAGES.loginToUnblock));
      if (isBlocked && !access.user.signer.nip44) throw new Error(translate(NO_NIP44));
      const show = (pubkeys: readonly string[]) => showMuteList(queryClient, access, pubkeys);
      await changeBlock(access, pubkey, isBlocked, show);
    },
    onSettled: () => {
      // Not awaited, because the user already has the result.
      const isLastChange = queryClient.isMutating({ mutationKey: MUTE_LISTS_KEY }) === 1;
      if (isLastChange) void queryClient.invalidateQueries({ queryKey: MUTE_LISTS_KEY });
    },
  });
}
