import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { translate } from '#src/i18n/translate.ts';
import type { Community, Role } from '#src/community/protocol/types.ts';
import { invalidateControlQuery } from '#src/community/sync/control/control-rumors.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { catchUp } from '../catch-up.ts';
import { saveLegacyRole, setMemberRoles, setStaffTier } from './edits/member-roles.ts';
import { EDIT_TEXTS, type EditAccess } from './edits/run-edit.ts';
import { newEntityId } from './ranked/ranked-edit.ts';

/** Changes the roles of members, and the roles themselves in communities without ranked roles. */
export function useRoles(community: Community | undefined) {
  const { data: folded, isLoading } = useControlState(community);
  const role = useRoleEdit(community, (access, { role: saved }: { readonly role: Role }) =>
    saveLegacyRole(access, saved),
  );
  const memberRoles = useRoleEdit(community, setMemberRoles);
  const tier = useRoleEdit(community, setStaffTier);
  return {
    folded,
    isLoading,
    saveRole: role.mutateAsync,
    isSavingRole: role.isPending,
    setMemberRoles: memberRoles.mutateAsync,
    isSettingRoles: memberRoles.isPending,
    setTier: tier.mutateAsync,
    isSettingTier: tier.isPending,
    newRoleId: newEntityId,
  };
}

function useRoleEdit<Input, Result>(
  community: Community | undefined,
  edit: (access: EditAccess, input: Input) => Promise<Result>,
) {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const queryClient = useQueryClient();
  return useMutation({
    networkMode: 'always',
    mutationFn: async (input: Input) => {
      if (!user || !community) throw new Error(translate(EDIT_TEXTS.notReady));
      await catchUp({ community, pool });
      return edit({ pool, user, community }, input);
    },
    onSuccess: async () => {
      if (community) await invalidateControlQuery(queryClient, community.idHex);
    },
  });
}
