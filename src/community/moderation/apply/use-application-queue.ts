import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useMemo } from 'react';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { translate } from '#src/i18n/translate.ts';
import { APPLY_TEXTS } from '#src/community/admin/apply/apply-records.ts';
import type { ApplyFormKey, PublishedApplyForm } from '#src/community/admin/apply/types.ts';
import { APPLY_QUERIES_KEY } from '#src/community/admin/apply/use-application.ts';
import { useCommunityAccess } from '#src/community/admin/use-community-change.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import {
  approveApplication,
  claimApplication,
  markApplicationsAsSpam,
  rejectApplication,
  type ReviewAccess,
} from './decide-applications.ts';
import { queueOfStaff, readApplicationRecords } from './read-application-queue.ts';

/** The applications that staff have to review. */
const APPLICATION_QUEUES_KEY = [...APPLY_QUERIES_KEY, 'queue'] as const;
export const applicationQueueKey = (form = '', pow = 0) => [...APPLICATION_QUEUES_KEY, form, pow] as const;

const REFETCH_MS = 30_000;

interface QueueSource {
  readonly community: Community | undefined;
  readonly control: ControlState | undefined;
  readonly formKey: ApplyFormKey | undefined;
  readonly form: PublishedApplyForm | null | undefined;
}

/** `entries` is `undefined` until a relay has answered. */
export function useApplicationQueue({ community, control, form, formKey }: QueueSource) {
  const { nostr } = useNostr();
  const {
    data: records,
    isError,
    refetch,
  } = useQuery({
    queryKey: applicationQueueKey(formKey?.pk, form?.descriptor.pow),
    queryFn: ({ signal }) => readApplicationRecords(nostr, community!, form!.descriptor, signal),
    enabled: Boolean(community && formKey && form),
    staleTime: 10_000,
    refetchInterval: REFETCH_MS,
    retry: 1,
  });
  const entries = useMemo(() => records && control && queueOfStaff(records, control), [records, control]);
  return { entries, isError, refetch };
}

/** The actions for applications. Each rejects with a message for the user. */
export function useApplicationDecisions({ community, form, formKey }: Omit<QueueSource, 'control'>) {
  const openAccess = useCommunityAccess(community);
  const queryClient = useQueryClient();
  const actionOf = <Input>(decide: (access: ReviewAccess, input: Input) => Promise<void>) => ({
    networkMode: 'always' as const,
    mutationFn: async (input: Input) => {
      if (!form || !formKey) throw new Error(translate(APPLY_TEXTS.notReady));
      await decide({ ...(await openAccess()), form, formKey }, input);
    },
    onSuccess: () => queryClient.invalidateQueries({ queryKey: APPLICATION_QUEUES_KEY }),
  });
  return {
    claim: useMutation(actionOf(claimApplication)),
    approve: useMutation(actionOf(approveApplication)),
    reject: useMutation(actionOf(rejectApplication)),
    spam: useMutation(actionOf(markApplicationsAsSpam)),
  };
}
