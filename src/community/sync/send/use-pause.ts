import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { buildSignalEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { PAUSE_SIGNAL, type PauseSignal } from '#src/community/protocol/fold/pause-signal.ts';
import { signalEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { foldControlFromStore } from '../control/fold-control.ts';
import { publishControlEdition } from '../control/publish-control-edition.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { invalidateControlQuery } from '../control/control-rumors.ts';
import { nextEditionFields } from '../control/next-edition.ts';
import { useControlState } from '../control/use-control-state.ts';
import { useActivePause } from './use-active-pause.ts';

const TEXTS = messageDescriptorMap({
  notReady: { id: 'usePause.notReady', defaultMessage: 'Not ready.' },
  noPermission: {
    id: 'usePause.noPermission',
    defaultMessage: "You don't have permission to pause this community.",
  },
  pauseFailed: { id: 'usePause.pauseFailed', defaultMessage: "Couldn't pause the community" },
  resumeFailed: { id: 'usePause.resumeFailed', defaultMessage: "Couldn't resume the community" },
});

/** The options for pausing a community. Without `seconds`, the pause lasts until it is ended. */
export const PAUSE_DURATIONS = [
  { message: { id: 'usePause.duration.minutes15', defaultMessage: '15 minutes' }, seconds: 900 },
  { message: { id: 'usePause.duration.hour1', defaultMessage: '1 hour' }, seconds: 3_600 },
  { message: { id: 'usePause.duration.hours8', defaultMessage: '8 hours' }, seconds: 28_800 },
  { message: { id: 'usePause.duration.untilResumed', defaultMessage: 'Until I resume it' }, seconds: undefined },
] as const;

/** Starts and ends pauses, during which members can't post. */
export function usePause(community: Community | undefined) {
  const { user } = useCurrentUser();
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  const { data: state } = useControlState(community, false);
  const pause = useActivePause(community);
  const canPause =
    user !== undefined &&
    state !== undefined &&
    hasCommunityPermission(state.roster, user.pubkey, state.ownerHex, PERMISSIONS.MANAGE_CHANNELS);

  const publish = async (signal: PauseSignal): Promise<void> => {
    if (!user || !community) throw new Error(translate(TEXTS.notReady));
    if (!state || !canPause) throw new Error(translate(TEXTS.noPermission));
    await runSerialByKey(community.idHex, async () => {
      const current = await foldControlFromStore(community).catch(() => state);
      const entity = signalEntityId(community.id, PAUSE_SIGNAL);
      const fields = nextEditionFields(current, community.id, user.pubkey, entity);
      const edition = buildSignalEdition(community.id, PAUSE_SIGNAL, signal, fields);
      await publishControlEdition(nostr, community, user.signer, edition);
    });
    await invalidateControlQuery(queryClient, community.idHex);
  };
  const showFailure = (title: MessageDescriptor, { message: description }: Error) =>
    void toast({ title: translate(title), description, variant: 'destructive' });
  const setPaused = useMutation({
    networkMode: 'always',
    mutationFn: ({ untilSecs }: { readonly untilSecs?: number } = {}) =>
      publish({ paused: true, ...(untilSecs !== undefined && { until: untilSecs }) }),
    onError: (error) => showFailure(TEXTS.pauseFailed, error),
  });
  const clearPause = useMutation({
    networkMode: 'always',
    mutationFn: () => publish({ paused: false }),
    onError: (error) => showFailure(TEXTS.resumeFailed, error),
  });
  return { canPause, pause, isPaused: pause !== undefined, setPaused, clearPause };
}
