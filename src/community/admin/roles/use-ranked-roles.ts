import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useState, useSyncExternalStore } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { translate } from '#src/i18n/translate.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { invalidateControlQuery } from '#src/community/sync/control/control-rumors.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import * as edits from './edits/ranked-edits.ts';
import { EDIT_TEXTS, type EditAccess } from './edits/run-edit.ts';
import {
  rankedSwitchJournalOf,
  rankedSwitchJournalReady,
  subscribeRankedSwitchJournal,
} from './switch/ranked-switch.ts';

type Edit = (access: EditAccess) => Promise<unknown>;

const NO_PROGRESS = { planned: 0, published: 0 };

/**
 * Changes roles, permissions and categories of a community with ranked roles. Each function rejects with a message for
 * the user.
 */
export function useRankedRoles(community: Community | undefined) {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const queryClient = useQueryClient();
  const { data: folded } = useControlState(community);
  const [progress, setProgress] = useState(NO_PROGRESS);
  const activationLeft = useSyncExternalStore(subscribeToJournal, () =>
    user && community ? rankedSwitchJournalOf(user.pubkey, community.idHex).length : 0,
  );

  const options = {
    networkMode: 'always',
    mutationFn: async (edit: Edit) => {
      setProgress(NO_PROGRESS);
      if (!user || !community) throw new Error(translate(EDIT_TEXTS.notReady));
      return edit({
        pool,
        user,
        community,
        progress: {
          planned: (count) => setProgress((known) => ({ ...known, planned: known.planned + count })),
          published: () => setProgress((known) => ({ ...known, published: known.published + 1 })),
        },
      });
    },
    onSuccess: async () => {
      if (community) await invalidateControlQuery(queryClient, community.idHex);
    },
  } as const;
  const save = useMutation(options);
  const activation = useMutation(options);

  /** Turns an edit function into one that runs as the signed-in account. */
  const bind =
    <Input, Result>(edit: (access: EditAccess, input: Input) => Promise<Result>, { mutateAsync } = save) =>
    (input: Input) =>
      mutateAsync((access) => edit(access, input)) as Promise<Result>;

  return {
    folded,
    createRole: bind(edits.createRole),
    editRole: bind(edits.editRole),
    moveRole: bind(edits.moveRole),
    reorderRoles: bind(edits.reorderRoles),
    deleteRole: bind(edits.deleteRole),
    setEveryone: bind(edits.setEveryone),
    setOverwrites: bind(edits.setOverwrites),
    setSync: bind(edits.setSync),
    syncChannels: bind(edits.syncChannels),
    createCategory: bind(edits.createCategory),
    renameCategory: bind(edits.renameCategory),
    moveCategory: bind(edits.moveCategory),
    deleteCategory: bind(edits.deleteCategory),
    activate: bind(edits.activateRankedRoles, activation),
    isActivating: activation.isPending,
    isSaving: save.isPending,
    activationLeft,
    ...progress,
  };
}

function subscribeToJournal(listener: () => void) {
  void rankedSwitchJournalReady();
  return subscribeRankedSwitchJournal(listener);
}
