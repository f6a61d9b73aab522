import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useMemo } from 'react';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { APPLICATION_QUEUES_KEY, applicationQueueKey } from '#src/core/names/application-keys.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import type { ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { reviewDecryptMemo } from '#src/core/store/memory-caches.ts';
import { translate } from '#src/i18n/translate.ts';
import { buildApplicationQueue } from '#src/community/admin/apply/application-queue.ts';
import { APPLY_TEXTS, fetchApplyWraps, openOnce, powBitsOf } from '#src/community/admin/apply/apply-records.ts';
import { applyFormKeysOf, applyRelays } from '#src/community/admin/apply/move-apply-form.ts';
import type { ApplyFormKey, OpenedRecord, PublishedApplyForm } from '#src/community/admin/apply/types.ts';
import { useCommunityAccess } from '#src/community/admin/use-community-change.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import {
  approveApplication,
  claimApplication,
  markApplicationsAsSpam,
  rejectApplication,
  type ReviewAccess,
} from './decide-applications.ts';

const REFETCH_MS = 30_000;
const MAX_WRAPS = 1_000;

interface QueueSource {
  readonly community: Community | undefined;
  readonly control: ControlState | undefined;
  readonly formKey: ApplyFormKey | undefined;
  readonly form: PublishedApplyForm | null | undefined;
}

/** `entries` are absent until a relay has shown what it has. */
export function useApplicationQueue({ community, control, form, formKey }: QueueSource) {
  const { nostr } = useNostr();
  const {
    data: records,
    isError,
    refetch,
  } = useQuery({
    queryKey: applicationQueueKey(formKey?.pk, form?.descriptor.pow),
    queryFn: async ({ signal }) => {
      const source = { relays: applyRelays(community!, form!.descriptor), pow: form!.descriptor.pow };
      const keys = applyFormKeysOf(community!);
      // Apart, so that nobody can hide new applications behind what is sent to old addresses.
      const groups = [keys.slice(0, 1), keys.slice(1)].filter(({ length }) => length > 0);
      return (await Promise.all(groups.map((some) => readRecords(nostr, some, source, signal)))).flat();
    },
    enabled: Boolean(community && formKey && form),
    staleTime: 10_000,
    refetchInterval: REFETCH_MS,
  });
  const entries = useMemo(() => {
    if (!records || !control) return undefined;
    const { ownerHex, roster } = control;
    return buildApplicationQueue(records, (reviewer) =>
      hasCommunityPermission(roster, reviewer, ownerHex, PERMISSIONS.CREATE_INVITE),
    );
  }, [records, control]);
  return { entries, isError, refetch };
}

async function readRecords(
  pool: ReadingPool,
  keys: readonly ApplyFormKey[],
  { pow, relays }: { readonly relays: readonly string[]; readonly pow: number },
  signal: AbortSignal,
): Promise<OpenedRecord[]> {
  // Some relays hand sealed events to nobody but their recipient.
  registerStreamAuthKeys(keys, relays);
  const readers = keys.map(({ pk }) => pk);
  const wraps = await fetchApplyWraps(pool, readers, relays, MAX_WRAPS, signal);
  // Spam that has paid nothing costs nothing.
  const paid = wraps.filter((wrap) => powBitsOf(wrap) >= pow);
  const records: OpenedRecord[] = [];
  for (const { pk, sk } of keys) {
    const own = paid.filter(({ tags }) => tags.some(([name, value]) => name === 'p' && value === pk));
    records.push(...(await openOnce(reviewDecryptMemo, pk, new SecretKeySigner(sk), own)));
  }
  return records;
}

/** What staff make of applications. Each fails with a text for the person. */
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
