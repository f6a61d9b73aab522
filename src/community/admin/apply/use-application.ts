// The applicant's side: the form of this deployment's community, and the person's own application.
import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { bytesToHex, randomBytes } from '@noble/hashes/utils.js';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import {
  applyFormQueryKey,
  MY_APPLICATIONS_KEY,
  myApplicationKey,
  publicApplyFormKey,
} from '#src/core/names/application-keys.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { publishToAnyRelay } from '#src/core/relay/publish-to-any-relay.ts';
import type { ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { decryptMemo } from '#src/core/store/memory-caches.ts';
import { translate } from '#src/i18n/translate.ts';
import { CONFIGURED_APPLY_ADDRESS } from '#src/shell/routes/deployment-links.ts';
import { fetchApplyForm, parseApplyFormAddress } from './apply-form.ts';
import {
  APPLY_TEXTS,
  applicationRecordId,
  buildApplyRumor,
  fetchApplyWraps,
  giftWrapApplyPayload,
  memoPrefix,
  openOnce,
} from './apply-records.ts';
import { applicantState } from './applications.ts';
import { keepSentApplications, readSentApplications } from './sent-applications.ts';
import type {
  ApplicantState,
  Application,
  ApplicationPayload,
  ApplyAnswers,
  OpenedRecord,
  PublishedApplyForm,
} from './types.ts';

const POLL_MS = 15_000;
const FORM_POLL_MS = 60_000;
const MAX_WRAPS = 200;
const MAX_NAME = 80;

const configuredApplyForm = () => parseApplyFormAddress(CONFIGURED_APPLY_ADDRESS ?? '');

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
      const form = address && (await fetchApplyForm(nostr, address.pubkey, address.relays, signal));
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
    queryFn: ({ signal }) => (address ? fetchApplyForm(nostr, address.pubkey, address.relays, signal) : null),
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
    queryFn: ({ signal }) => readMyApplication(nostr, user!, form!, signal),
    enabled: user?.signer.nip44 !== undefined && relays.length > 0,
    staleTime: 5_000,
    // The form moves when somebody is banned. Whoever is filling it in stays there.
    placeholderData: (before, last) => (last?.queryKey[2] === user?.pubkey ? before : undefined),
    networkMode: 'always',
    refetchInterval: isPolling && POLL_MS,
  });
}

async function readMyApplication(
  pool: ReadingPool,
  { pubkey: me, signer }: SignedInUser,
  form: PublishedApplyForm,
  signal: AbortSignal,
): Promise<ApplicantState> {
  const wraps = await fetchApplyWraps(pool, [me], formRelays(form), MAX_WRAPS, signal).catch(() => []);
  keepSentApplications(me, await openOnce(decryptMemo, me, signer, wraps));
  // An answer that was there stays, also while the relay that has it is away.
  const opened = [...decryptMemo].flatMap(([key, record]) =>
    record && key.startsWith(memoPrefix(me)) ? (record as OpenedRecord) : [],
  );
  return applicantState([...readSentApplications(me), ...opened], me, form.pubkey, form.formerPubkeys);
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
      const { pubkey: me, signer } = user;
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
      const rumor = buildApplyRumor(me, d, payload, createdAt);
      const relays = formRelays(form);
      const send = async (recipient: typeof me, powBits?: number) => {
        const wrap = await giftWrapApplyPayload(rumor, recipient, signer, powBits);
        await publishToAnyRelay(pool, relays, wrap, translate(APPLY_TEXTS.sendFailed));
      };
      await send(form.pubkey, form.descriptor.pow);
      keepSentApplications(me, [{ sender: me, d, content: rumor.content, createdAt }]);
      // For the person's other devices. This one knows already.
      await send(me).catch(() => {});
    },
    onSuccess: () => queryClient.invalidateQueries({ queryKey: MY_APPLICATIONS_KEY }),
  });
}
