// The community's application form, for staff members with the control root.
import { keepPreviousData, useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useMemo } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { patientPool } from '#src/core/relay/patient-relay.ts';
import { publishToEachRelay } from '#src/core/publish/deliver-event.ts';
import { translate } from '#src/i18n/translate.ts';
import { buildApplyFormEvent, deriveApplyFormKey, fetchApplyForm } from '#src/community/admin/apply/apply-form.ts';
import { APPLY_TEXTS } from '#src/community/admin/apply/apply-records.ts';
import { applyRelays, moveApplyForm } from '#src/community/admin/apply/move-apply-form.ts';
import type { ApplyForm, ApplyFormKey, PublishedApplyForm } from '#src/community/admin/apply/types.ts';
import { APPLY_QUERIES_KEY } from '#src/community/admin/apply/use-application.ts';
import type { Community } from '#src/community/protocol/types.ts';

/** The form of a community in which the account is on the staff. */
export const ownApplyFormKey = (form = '') => [...APPLY_QUERIES_KEY, 'own-descriptor', form] as const;

const FRESH_MS = 60_000;
/** How long saving the form waits for slow relays. */
const READ_MS = 3_000;

export function useApplyFormKey(community: Community | undefined): ApplyFormKey | undefined {
  const root = community?.controlRoot;
  return useMemo(() => root && deriveApplyFormKey(root), [root]);
}

/**
 * `null` if no form has been published. `upkeepMs`: how long the form counts as current for work in the background, for
 * which no screen waits.
 */
export function useOwnApplyForm(community: Community | undefined, key: ApplyFormKey | undefined, upkeepMs?: number) {
  const { nostr: pool } = useNostr();
  const nostr = upkeepMs === undefined ? pool : patientPool(pool);
  const { user } = useCurrentUser();
  return useQuery({
    queryKey: [...ownApplyFormKey(key?.pk), ...(upkeepMs === undefined ? [] : ['upkeep'])],
    queryFn: async ({ signal }) => {
      const read = () => fetchApplyForm(nostr, key!.pk, community!.relays, signal);
      // The device that changed the keys may not have moved the form.
      const moving = moveApplyForm(nostr, community!, user!);
      moving.catch(() => {}); // An error only matters here if there is no form.
      const form = await read();
      if (form || !community?.formerControlRoots) return form;
      await moving;
      return read();
    },
    enabled: community !== undefined && key !== undefined && user !== undefined,
    // A ban changes the key while the user may be editing.
    placeholderData: keepPreviousData,
    staleTime: upkeepMs ?? FRESH_MS,
    // Each attempt can take until the slowest relay times out, and staff should see the error soon.
    retry: 1,
  });
}

/**
 * `write` receives the latest published form, which others may have changed since it was opened here. Resolves to the
 * new form.
 */
export function usePublishApplyForm(community: Community | undefined, key: ApplyFormKey | undefined) {
  const { nostr: pool } = useNostr();
  const queryClient = useQueryClient();
  return useMutation({
    networkMode: 'always',
    mutationFn: async (write: (newest: ApplyForm | undefined) => Promise<ApplyForm>) => {
      if (!community || !key) throw new Error(translate(APPLY_TEXTS.notReady));
      const known = queryClient.getQueryData<PublishedApplyForm | null>(ownApplyFormKey(key.pk));
      const read = await fetchApplyForm(pool, key.pk, community.relays, undefined, READ_MS).catch(() => null);
      const newest = read && read.createdAt >= (known?.createdAt ?? 0) ? read : known;
      const form = await write(newest?.descriptor);
      const event = await buildApplyFormEvent(form, key, newest);
      await publishToEachRelay(pool, applyRelays(community, form), event, translate(APPLY_TEXTS.sendFailed));
      return form;
    },
    onSuccess: () => queryClient.invalidateQueries({ queryKey: APPLY_QUERIES_KEY }),
  });
}
