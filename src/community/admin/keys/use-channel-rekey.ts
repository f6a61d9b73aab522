import { useMutation } from '@tanstack/react-query';
import { translate } from '#src/i18n/translate.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { rekeyChannel } from '#src/community/sync/rekey/rekey-channel.ts';
import { REKEY_TEXTS } from '#src/community/sync/rekey/rekey-texts.ts';
import type { ChannelRekeyRequest } from '#src/community/sync/rekey/types.ts';
import { useKeyAccess } from './use-key-access.ts';

/** Replaces keys of private channels. Rejects with a message for the user. */
export function useChannelRekey(community: Community | undefined) {
  const access = useKeyAccess();
  const { data: state } = useControlState(community);
  const { isPending, mutateAsync } = useMutation({
    networkMode: 'always',
    mutationFn: async (request: ChannelRekeyRequest) => {
      if (!access || !community) throw new Error(translate(REKEY_TEXTS.notReady));
      await rekeyChannel(access, community, state, request);
    },
  });
  const me = access?.user.signer.nip44 ? access.user.pubkey : undefined;
  const holds = (bits: bigint) =>
    me !== undefined &&
    (me === community?.owner ||
      (state !== undefined && hasCommunityPermission(state.roster, me, state.ownerHex, bits)));
  const canRekeyChannel = holds(PERMISSIONS.MANAGE_CHANNELS);
  return {
    rekeyChannel: mutateAsync,
    isRekeyingChannel: isPending,
    canRekeyChannel,
    /** The permission to ban is enough to lock out banned members. */
    canSeverChannel: canRekeyChannel || holds(PERMISSIONS.BAN),
  };
}
