// The applicant's side: the form of this deployment's community, and the user's own application.
import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { bytesToHex, randomBytes } from '@noble/hashes/utils.js';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { CONFIGURED_COMMUNITY_ID } from '#src/core/config/build-config.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { decryptMemo } from '#src/core/store/memory-caches.ts';
import { translate } from '#src/i18n/translate.ts';
import { APPLY_TEXTS, applicationRecordId, openedRecords, readApplyRecords } from './apply-records.ts';
import { applicantState } from './applications.ts';
import { configuredApplyForm } from './configured-form.ts';
import { findApplyForm, FIRST_READ_MS } from './find-apply-form.ts';
import { sendApplication, sendToPresentForm } from './send-application.ts';
import { keepSentApplications, readSentApplications, sentApplicationsReady } from './sent-applications.ts';
import type { ApplicantState, Application, ApplicationPayload, ApplyAnswers, PublishedApplyForm } from './types.ts';

/** First part of all query keys below. */
export const APPLY_QUERIES_KEY = ['ostrel-apply'] as const;
/** The form of this deployment's community. */
const applyFormQueryKey = (form = '') => [...APPLY_QUERIES_KEY, 'descriptor', form] as const;
/** The same form, loaded without a login. */
const publicApplyFormKey = (form = '') => [...APPLY_QUERIES_KEY, 'public-descriptor', form] as const;
/** The state of the account's own application. */
const myApplicationKey = (pubkey = '', form = '', relays: readonly string[] = []) =>
  [...APPLY_QUERIES_KEY, 'mine', pubkey, form, relays.join(',')] as const;

const POLL_MS = 15_000;
const FORM_POLL_MS = 60_000;
const MAX_NAME = 80;

const formRelays = ({ descriptor }: PublishedApplyForm): readonly string[] => [
  ...new Set([...descriptor.relays, ...(configuredApplyForm()?.relays ?? [])]),
];

/** `null` if this deployment's form belongs to another community. Rejects if no relay has it. */
export function useApplyForm(communityId: string) {
  const { nostr } = useNostr();
  const address = configuredApplyForm();
  return useQuery({
    queryKey: applyFormQueryKey(address?.pubkey),
    queryFn: async ({ signal }) => {
      const form = address && (await findApplyForm(nostr, communityId, address, signal));
      if (!form) throw new Error('descriptor unavailable');
      return form;
    },
    select: (form) => (form.descriptor.community === communityId ? form : null),
    staleTime: FORM_POLL_MS,
    // Answers are signed with the form's current key, so waiting applicants need it.
    refetchInterval: FORM_POLL_MS,
    retry: 1,
  });
}

/** The form of this deployment, with or without a login; `null` if there is none. */
export function usePublicApplyForm() {
  const { nostr } = useNostr();
  const address = configuredApplyForm();
  return useQuery({
    queryKey: publicApplyFormKey(address?.pubkey),
    queryFn: ({ signal }) =>
      address && CONFIGURED_COMMUNITY_ID ? findApplyForm(nostr, CONFIGURED_COMMUNITY_ID, address, signal) : null,
    staleTime: 300_000,
    retry: 1,
  });
}

/** With `isPolling`, a decision shows up soon after it was made. */
export function useMyApplication(form: PublishedApplyForm | null | undefined, isPolling: boolean) {
  const { nostr } = useNostr();
  const { user } = useCurrentUser();
  const relays = form ? formRelays(form) : [];
  return useQuery({
    queryKey: myApplicationKey(user?.pubkey, form?.pubkey, relays),
    queryFn: ({ client, queryKey, signal }) =>
      readMyApplication(nostr, user!, form!, signal, client.getQueryData(queryKey) === undefined),
    enabled: user?.signer.nip44 !== undefined && relays.length > 0,
    staleTime: 5_000,
    // The form moves when a member is banned. The previous state keeps users who are filling in the form from losing
    // it.
    placeholderData: (before: ApplicantState | undefined, last) => {
      if (before && last?.queryKey[2] === user?.pubkey) return before;
      return user && form ? sentFromHere(user.pubkey, form) : undefined;
    },
    networkMode: 'always',
    refetchInterval: isPolling && POLL_MS,
  });
}

async function readMyApplication(
  pool: ReadingPool,
  user: SignedInUser,
  form: PublishedApplyForm,
  signal: AbortSignal,
  isFirst: boolean,
): Promise<ApplicantState> {
  const me = user.pubkey;
  const relays = formRelays(form);
  const read = (timeoutMs?: number) =>
    readApplyRecords(pool, {
      memo: decryptMemo,
      readers: [user],
      relays,
      signal,
      timeoutMs,
    });
  const reading = isFirst ? read(FIRST_READ_MS).catch(() => read()) : read();
  await sentApplicationsReady();
  keepSentApplications(me, await reading.catch(() => []));
  const state = knownState(me, form);
  sendToPresentForm(pool, user, { form, relays }, state).catch(() => {}); // The next poll tries again.
  return state;
}

/** The application's state according to this device. */
function knownState(me: Pubkey, form: PublishedApplyForm): ApplicantState {
  // Includes earlier records, so that a decision stays visible while its relay is unreachable.
  const records = [...readSentApplications(me), ...openedRecords(decryptMemo, me)];
  return applicantState(records, me, form.pubkey, form.formerPubkeys);
}

/**
 * Shows immediately that the user has applied, without waiting for silent relays. Only the relays know if they haven't.
 */
function sentFromHere(me: Pubkey, form: PublishedApplyForm): ApplicantState | undefined {
  const state = knownState(me, form);
  return state.kind === 'none' ? undefined : state;
}

export interface ApplicationInput {
  readonly answers: ApplyAnswers;
  /** The language in which the user read the form. */
  readonly lang: string;
  readonly name?: string | undefined;
  /** The application that this one replaces. */
  readonly replaced?: Application | undefined;
  readonly withdrawn?: true;
}

/** Sends, changes or withdraws an application. Rejects with a message for the user. */
export function useSubmitApplication(form: PublishedApplyForm | null | undefined) {
  const { nostr: pool } = useNostr();
  const { user } = useCurrentUser();
  const queryClient = useQueryClient();
  return useMutation({
    networkMode: 'always',
    mutationFn: async (input: ApplicationInput) => {
      if (!user || !form) throw new Error(translate(APPLY_TEXTS.notReady));
      const { answers, lang, name, replaced, withdrawn } = input;
      const payload: ApplicationPayload = {
        answers,
        lang,
        descriptor: form.id,
        rulesAccepted: form.id,
        ...(name && { profile: { name: name.slice(0, MAX_NAME) } }),
        ...(withdrawn && { withdrawn }),
      };
      const d = applicationRecordId(replaced?.id ?? bytesToHex(randomBytes(16)));
      const createdAt = Math.max(nowSeconds(), (replaced?.createdAt ?? 0) + 1);
      const place = { form, relays: formRelays(form) };
      await sendApplication(pool, user, place, { d, content: JSON.stringify(payload), createdAt });
    },
    onSuccess: () => {
      if (!user || !form) return;
      const queryKey = myApplicationKey(user.pubkey, form.pubkey, formRelays(form));
      queryClient.setQueryData(queryKey, knownState(user.pubkey, form));
    },
  });
}
