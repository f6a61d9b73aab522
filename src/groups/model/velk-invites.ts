// Workspace servers manage memberships over HTTP, on the same host as their relay.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { bytesToBase64 } from '#src/core/base64.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { relayToHttpUrl } from '#src/core/config/relay-url.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { HTTP_AUTH_KIND } from '#src/core/nostr/kinds.ts';
import { dropped, flag, object, openObject, parseJsonObject, text, valueOf } from '#src/core/shapes.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { VelkInvite } from '#src/chat/render/text/links/velk-invite-link.ts';

const POLICY_REJECTED = messageDescriptor({
  id: 'velkInvite.policyRejected',
  defaultMessage: 'The server rejected the policy acceptance.',
});

const POLICY_TIMEOUT_MS = 8_000;
const CLAIM_TIMEOUT_MS = 10_000;

const POLICY_REPLY = openObject({
  policy: object({
    version: text,
    terms_markdown: dropped(text),
    privacy_markdown: dropped(text),
    age_attestation_required: dropped(flag),
  }),
});
const RECEIPT_REPLY = openObject({ receipt: dropped(text) });
const INVITE_REPLY = openObject({ code: text });
const REFUSAL = openObject({ error: dropped(text), message: dropped(text) });

/** The terms that new members of a server must accept. */
export interface VelkJoinPolicy {
  readonly version: string;
  readonly termsMarkdown: string | undefined;
  readonly privacyMarkdown: string | undefined;
  readonly ageAttestationRequired: boolean;
}

/** Undefined when the server has no terms. Rejects when it doesn't answer. */
export async function fetchVelkJoinPolicy(origin: string): Promise<VelkJoinPolicy | undefined> {
  const response = await fetch(`${origin}/api/join-policy`, { signal: AbortSignal.timeout(POLICY_TIMEOUT_MS) });
  if (!response.ok) return undefined;
  const { policy } = valueOf(POLICY_REPLY, await response.json()) ?? {};
  return (
    policy && {
      version: policy.version,
      termsMarkdown: policy.terms_markdown,
      privacyMarkdown: policy.privacy_markdown,
      ageAttestationRequired: policy.age_attestation_required === true,
    }
  );
}

export interface PolicyAnswer {
  readonly policy?: VelkJoinPolicy | undefined;
  readonly ageConfirmed?: boolean;
}

/** Makes the account a member. Rejects with the server's own message when it refuses. */
export async function claimVelkInvite(
  signer: Pick<Signer, 'signEvent'>,
  { code, origin }: Pick<VelkInvite, 'code' | 'origin'>,
  { policy, ageConfirmed = false }: PolicyAnswer = {},
): Promise<void> {
  const receipt = policy && (await acceptPolicy(origin, code, policy, ageConfirmed));
  await postWithNip98(signer, `${origin}/api/invites/claim`, { code, ...(receipt && { policy_receipt: receipt }) });
}

/** Resolves to the invite's code. Rejects with the server's own message when it refuses. */
export async function createVelkInvite(signer: Pick<Signer, 'signEvent'>, relayUrl: string): Promise<string> {
  const reply = await postWithNip98(signer, `${relayToHttpUrl(relayUrl)}/api/invites`, {});
  const code = valueOf(INVITE_REPLY, parseJsonObject(reply))?.code;
  if (!code) throw new Error('The server has named no code');
  return code;
}

/** `origin`: the address of this app. */
export const buildVelkInviteLink = (origin: string, relayUrl: string, code: string): string =>
  `${origin.replace(/\/$/, '')}/invite/${encodeURIComponent(code)}?r=${encodeURIComponent(parseUrl(relayToHttpUrl(relayUrl))?.host ?? '')}`;

async function acceptPolicy(
  origin: string,
  code: string,
  { version }: VelkJoinPolicy,
  ageConfirmed: boolean,
): Promise<string | undefined> {
  const response = await fetch(`${origin}/api/invites/accept-policy`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ code, policy_version: version, age_confirmed: ageConfirmed }),
    signal: AbortSignal.timeout(CLAIM_TIMEOUT_MS),
  });
  if (!response.ok) throw new Error(translate(POLICY_REJECTED));
  return valueOf(RECEIPT_REPLY, parseJsonObject(await response.text()))?.receipt;
}

async function postWithNip98(signer: Pick<Signer, 'signEvent'>, url: string, content: object): Promise<string> {
  const body = JSON.stringify(content);
  const event = await signer.signEvent({
    kind: HTTP_AUTH_KIND,
    content: '',
    created_at: nowSeconds(),
    tags: [
      ['u', url],
      ['method', 'POST'],
      ['payload', bytesToHex(sha256(utf8ToBytes(body)))],
    ],
  });
  const response = await fetch(url, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      Authorization: `Nostr ${bytesToBase64(utf8ToBytes(JSON.stringify(event)))}`,
    },
    body,
    signal: AbortSignal.timeout(CLAIM_TIMEOUT_MS),
  });
  const reply = await response.text();
  if (response.ok) return reply;
  const { error, message } = valueOf(REFUSAL, parseJsonObject(reply)) ?? {};
  throw new Error(error || message || `HTTP ${response.status}`);
}
