// The applicant's side: the form of this deployment's community, and the person's own application.
import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { bytesToHex, randomBytes } from '@noble/hashes/utils.js';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { publishToAnyRelay } from '#src/core/relay/publish-to-any-relay.ts';
import type { ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { decryptMemo } from '#src/core/store/memory-caches.ts';
import { translate } from '#src/i18n/translate.ts';
import { CONFIGURED_APPLY_ADDRESS } from '#src/shell/routes/deployment-links.ts';
import { type ApplyFormAddress, fetchApplyForm, parseApplyFormAddress, withinTime } from './apply-form.ts';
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
const MAX_WRAPS = 200;
const MAX_NAME = 80;

/** Whoever comes to the gate waits no longer for a silent relay, as long as another one answers. */
const FIRST_LOOK_MS = 3_000;

const configuredApplyForm = () => parseApplyFormAddress(CONFIGURED_APPLY_ADDRESS ?? '');

const formRelays = ({ descriptor }: PublishedApplyForm): readonly string[] => [
  ...new Set([...descriptor.relays, ...(configuredApplyForm()?.relays ?? [])]),
];

async function findApplyForm(pool: ReadingPool, { pubkey, relays }: ApplyFormAddress, signal: AbortSignal) {
  const find = (timeoutMs?: number) => fetchApplyForm(pool, pubkey, relays, signal, undefined, timeoutMs);
  const form = await find(FIRST_LOOK_MS).catch(() => null);
  // Whoever is banned by now can read what is sent to a form that has moved, so the present one is worth the wait.
  return form && !form.descriptor.movedTo ? form : find();
}

/** Null when the form of this deployment belongs to another community. Fails when no relay has it. */
export function useApplyForm(communityId: string) {
  const { nostr } = useNostr();
  const address = configuredApplyForm();
  return useQuery({
    queryKey: applyFormQueryKey(address?.pubkey),
    queryFn: async ({ signal }) => {
      const form = address && (await findApplyForm(nostr, address, signal));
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
    queryFn: ({ signal }) => (address ? findApplyForm(nostr, address, signal) : null),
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
  { pubkey: me, signer }: SignedInUser,
  form: PublishedApplyForm,
  signal: AbortSignal,
  isFirst: boolean,
): Promise<ApplicantState> {
  const read = (limit: AbortSignal) => fetchApplyWraps(pool, [me], formRelays(form), MAX_WRAPS, limit);
  const look = isFirst ? read(withinTime(signal, FIRST_LOOK_MS)).catch(() => read(signal)) : read(signal);
  const wraps = await look.catch(() => []);
  keepSentApplications(me, await openOnce(decryptMemo, me, signer, wraps));
  return knownState(me, form);
}

/** As far as this device knows. */
function knownState(me: Pubkey, form: PublishedApplyForm): ApplicantState {
  // An answer that was there stays, also while the relay that has it is away.
  const opened = [...decryptMemo].flatMap(([key, record]) =>
    record && key.startsWith(memoPrefix(me)) ? (record as OpenedRecord) : [],
  );
  return applicantState([...readSentApplications(me), ...opened], me, form.pubkey, form.formerPubkeys);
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
      const record = { sender: me, d, content: rumor.content, createdAt };
      decryptMemo.set(memoPrefix(me) + rumor.id, record); // Storage can be full.
      keepSentApplications(me, [record]);
      // For the person's other devices. This one knows already.
      await send(me).catch(() => {});
    },
    onSuccess: () => {
      if (!user || !form) return;
      const queryKey = myApplicationKey(user.pubkey, form.pubkey, formRelays(form));
      queryClient.setQueryData(queryKey, knownState(user.pubkey, form));
    },
  });
}
