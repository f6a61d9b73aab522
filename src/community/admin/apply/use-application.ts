// The applicant's side: the form of this deployment's community, and the person's own application.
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
import { findApplyForm, FIRST_LOOK_MS } from './find-apply-form.ts';
import { sendApplication, sendToPresentForm } from './send-application.ts';
import { keepSentApplications, readSentApplications } from './sent-applications.ts';
import type { ApplicantState, Application, ApplicationPayload, ApplyAnswers, PublishedApplyForm } from './types.ts';

/** Begins the key of every query below. */
export const APPLY_QUERIES_KEY = ['ostrel-apply'] as const;
/** The form of this deployment's community. */
const applyFormQueryKey = (form = '') => [...APPLY_QUERIES_KEY, 'descriptor', form] as const;
/** The same for who is not signed in. */
const publicApplyFormKey = (form = '') => [...APPLY_QUERIES_KEY, 'public-descriptor', form] as const;
/** Where the account's own application stands. */
const myApplicationKey = (pubkey = '', form = '', relays: readonly string[] = []) =>
  [...APPLY_QUERIES_KEY, 'mine', pubkey, form, relays.join(',')] as const;

const POLL_MS = 15_000;
const FORM_POLL_MS = 60_000;
const MAX_NAME = 80;

const formRelays = ({ descriptor }: PublishedApplyForm): readonly string[] => [
  ...new Set([...descriptor.relays, ...(configuredApplyForm()?.relays ?? [])]),
];

/** Null when the form of this deployment belongs to another community. Fails when no relay has it. */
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
    // Whoever waits for an answer gets it from the form's present key.
    refetchInterval: FORM_POLL_MS,
    retry: 1,
  });
}

/** The form of this deployment, whoever asks; null when there is none. */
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

/** With `isPolling`, an answer shows soon after it was given. */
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
    // The form moves when somebody is banned. Whoever is filling it in stays there.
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
  const look = isFirst ? read(FIRST_LOOK_MS).catch(() => read()) : read();
  keepSentApplications(me, await look.catch(() => []));
  const state = knownState(me, form);
  sendToPresentForm(pool, user, { form, relays }, state).catch(() => {}); // The next look tries again.
  return state;
}

/** As far as this device knows. */
function knownState(me: Pubkey, form: PublishedApplyForm): ApplicantState {
  // An answer that was there stays, also while the relay that has it is away.
  const records = [...readSentApplications(me), ...openedRecords(decryptMemo, me)];
  return applicantState(records, me, form.pubkey, form.formerPubkeys);
}

/** Nobody has to wait for a silent relay to see that they have applied. Whether they haven't, only the relays know. */
function sentFromHere(me: Pubkey, form: PublishedApplyForm): ApplicantState | undefined {
  const state = knownState(me, form);
  return state.kind === 'none' ? undefined : state;
}

export interface ApplicationInput {
  readonly answers: ApplyAnswers;
  /** In which the person has read the form. */
  readonly lang: string;
  readonly name?: string | undefined;
  /** The application that this one takes the place of. */
  readonly replaced?: Application | undefined;
  readonly withdrawn?: true;
}

/** Sends an application, changes the one that was sent, or takes it back. Fails with a text for the person. */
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
