import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useGroupWrite } from '../data/use-group-write.ts';
import { useRelayKey } from '../data/use-relay-key.ts';
import { GROUP_PINS_KIND, PIN_IN_GROUP_KIND } from '../model/group-kinds.ts';
import { buildGroupPinTags, parseGroupPinRefs } from '../model/group-pins.ts';
import { newestBy } from '../model/newest-by.ts';
import { pinsKey } from './message-keys.ts';
import { changePins, type PinChange } from './plan-pins.ts';
import { type PinAccess, type PinsOnRelay, writePins } from './write-pins.ts';

const UPDATE_FAILED = messageDescriptor({
  id: 'usePinnedMessages.updateFailed',
  defaultMessage: 'Pin update failed',
});

export interface GroupPins {
  /** Newest pin first. */
  readonly pinnedRefs: readonly string[];
  readonly isPinned: (ref: string) => boolean;
  readonly isLoading: boolean;
  /** Never rejects: failures are shown as a toast. */
  readonly pin: (ref: string) => Promise<void>;
  readonly unpin: (ref: string) => Promise<void>;
  readonly isMutating: boolean;
}

const NONE: readonly string[] = [];
const FRESH_MS = 15_000;
const READ_AGAIN_MS = 30_000;
const TIMEOUT_MS = 8_000;
const LAST_REQUESTS = 20;

export function useGroupPins(relayUrl: RelayUrl, groupId: string): GroupPins {
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  const relayKey = useRelayKey(relayUrl);
  const writeToGroup = useGroupWrite(relayUrl);
  const queryKey = pinsKey(relayUrl, groupId);

  const read = async (signal?: AbortSignal): Promise<PinsOnRelay> => {
    const filters = [
      { kinds: [GROUP_PINS_KIND], '#d': [groupId], ...(relayKey && { authors: [relayKey] }), limit: 5 },
      { kinds: [PIN_IN_GROUP_KIND], '#h': [groupId], limit: LAST_REQUESTS },
    ];
    const events = await nostr.relay(relayUrl).queryStrict(filters, { signal, timeoutMs: TIMEOUT_MS });
    const list = newestBy(events, ({ kind }) => kind).get(GROUP_PINS_KIND);
    const requests = events.filter(({ kind }) => kind === PIN_IN_GROUP_KIND);
    return {
      refs: list ? parseGroupPinRefs(list) : NONE,
      requests: requests.toSorted((a, b) => a.created_at - b.created_at),
    };
  };
  const { data: pinnedRefs = NONE, isLoading } = useQuery({
    queryKey,
    queryFn: async ({ signal }) => (await read(signal)).refs,
    staleTime: FRESH_MS,
    refetchInterval: READ_AGAIN_MS,
    networkMode: 'always',
    retry: false,
  });

  const show = (refs: readonly string[]) => void queryClient.setQueryData(queryKey, refs);
  const { isPending: isMutating, mutateAsync } = useMutation({
    networkMode: 'always',
    mutationFn: async (change: PinChange) => {
      await queryClient.cancelQueries({ queryKey });
      show(changePins(queryClient.getQueryData<readonly string[]>(queryKey) ?? NONE, change));
      const access: PinAccess = {
        read,
        write: (refs) => writeToGroup({ kind: PIN_IN_GROUP_KIND, tags: buildGroupPinTags(groupId, refs) }),
      };
      show(await runSerialByKey(queryKey.join(' '), () => writePins(access, change)));
    },
    onError: async (error) => {
      toastFailure(translate(UPDATE_FAILED), error);
      await queryClient.invalidateQueries({ queryKey });
    },
  });
  const change = (next: PinChange) => mutateAsync(next).catch(() => {});
  return {
    pinnedRefs,
    isPinned: (ref) => pinnedRefs.includes(ref),
    isLoading,
    pin: (ref) => change({ ref, isPinned: true }),
    unpin: (ref) => change({ ref, isPinned: false }),
    isMutating,
  };
}
