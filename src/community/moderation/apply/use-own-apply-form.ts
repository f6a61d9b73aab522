// The application form of a community, for those of its staff who hold the control root.
import { keepPreviousData, useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useMemo } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { publishToAnyRelay } from '#src/core/relay/publish-to-any-relay.ts';
import { translate } from '#src/i18n/translate.ts';
import { buildApplyFormEvent, deriveApplyFormKey, fetchApplyForm } from '#src/community/admin/apply/apply-form.ts';
import { APPLY_TEXTS } from '#src/community/admin/apply/apply-records.ts';
import { applyRelays, moveApplyForm } from '#src/community/admin/apply/move-apply-form.ts';
import type { ApplyForm, ApplyFormKey, PublishedApplyForm } from '#src/community/admin/apply/types.ts';
import { APPLY_QUERIES_KEY } from '#src/community/admin/apply/use-application.ts';
import type { Community } from '#src/community/protocol/types.ts';

/** The form of a community whose staff the account belongs to. */
export const ownApplyFormKey = (form = '') => [...APPLY_QUERIES_KEY, 'own-descriptor', form] as const;

const FRESH_MS = 60_000;
/** Whoever saves the form doesn't wait longer for slow relays. */
const READ_MS = 3_000;

export function useApplyFormKey(community: Community | undefined): ApplyFormKey | undefined {
  const root = community?.controlRoot;
  return useMemo(() => root && deriveApplyFormKey(root), [root]);
}

/** Null when none has been published. */
export function useOwnApplyForm(community: Community | undefined, key: ApplyFormKey | undefined, staleTime = FRESH_MS) {
  const { nostr } = useNostr();
  const { user } = useCurrentUser();
  return useQuery({
    queryKey: ownApplyFormKey(key?.pk),
    queryFn: async ({ signal }) => {
      const read = () => fetchApplyForm(nostr, key!.pk, community!.relays, signal);
      // Whoever has changed the keys may not have got as far as that.
      const moving = moveApplyForm(nostr, community!, user!);
      moving.catch(() => {}); // It only matters here while there is no form.
      const form = await read();
      if (form || !community?.formerControlRoots) return form;
      await moving;
      return read();
    },
    enabled: community !== undefined && key !== undefined && user !== undefined,
    // A ban changes the key while somebody is writing.
    placeholderData: keepPreviousData,
    staleTime,
    // Each try may take until the slowest relay is given up, and staff want to hear of that.
    retry: 1,
  });
}

/** Others may have published since the form was opened here: `write` is given what they have. Resolves to the new form. */
export function usePublishApplyForm(community: Community | undefined, key: ApplyFormKey | undefined) {
  const { nostr: pool } = useNostr();
  const queryClient = useQueryClient();
  return useMutation({
    networkMode: 'always',
    mutationFn: async (write: (newest: ApplyForm | undefined) => Promise<ApplyForm>) => {
      if (!community || !key) throw new Error(translate(APPLY_TEXTS.notReady));
      const known = queryClient.getQueryData<PublishedApplyForm | null>(ownApplyFormKey(key.pk));
      const signal = AbortSignal.timeout(READ_MS);
      const read = await fetchApplyForm(pool, key.pk, community.relays, signal).catch(() => null);
      const newest = read && read.createdAt >= (known?.createdAt ?? 0) ? read : known;
      const form = await write(newest?.descriptor);
      const event = await buildApplyFormEvent(form, key, newest);
      await publishToAnyRelay(pool, applyRelays(community, form), event, translate(APPLY_TEXTS.sendFailed));
      return form;
    },
    onSuccess: () => queryClient.invalidateQueries({ queryKey: APPLY_QUERIES_KEY }),
  });
}
