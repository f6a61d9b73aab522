// All ways to log in. Each one stores a login and makes it the active account, or rejects and stores nothing. If
// another account is logged in, the page reloads with the new one.
import { generateSecretKey } from 'nostr-tools/pure';
import { createExtensionLogin } from '#src/accounts/login/create-extension-login.ts';
import { createNsecLogin, newLogin } from '#src/accounts/login/login-record.ts';
import type { LoginRecord } from '#src/accounts/login/login-record.ts';
import { addLogin as storeLogin } from '#src/accounts/login/switch-account.ts';
import { AndroidSigner } from '#src/accounts/signers/android-signer.ts';
import { Nip46Client } from '#src/accounts/signers/nip46-client.ts';
import { Nip46Transport } from '#src/accounts/signers/nip46-transport.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { parsePubkey, type Pubkey } from '#src/core/contracts/ids.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { writeBech32 } from '#src/core/nostr/bech32.ts';
import { toHexPubkey } from '#src/core/nostr/nip19.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { markNewSchema } from '../firstrun/migrations/run-local-migrations.ts';
import { parseBunkerLink, type NostrconnectParams } from './nostrconnect-link.ts';

const MESSAGES = messageDescriptorMap({
  noRelay: { id: 'useLoginActions.noRelay', defaultMessage: 'No relay provided' },
  signerTimeout: { id: 'useLoginActions.signerTimeout', defaultMessage: 'Timeout waiting for remote signer' },
  noAccount: {
    id: 'useLoginActions.noAccount',
    defaultMessage: "The signer didn't say which account it signs for. Try again.",
  },
});

export type NostrconnectPhase = 'awaiting-connect' | 'getting-public-key';

const ANSWER_KIND = 24_133;
const HANDSHAKE_TIMEOUT_MS = 120_000;

/** The login is valid, but the device couldn't store it. The message is translated. */
export class LoginNotKeptError extends Error {}

/** Sets the schema version of a new device before an account stores anything. */
async function addLogin(login: LoginRecord, signal?: AbortSignal): Promise<void> {
  await markNewSchema(getLocalDb().kv).catch(() => {}); // Checked again after the login.
  // After cancelling, the user must not end up logged in.
  signal?.throwIfAborted();
  try {
    await storeLogin(login);
  } catch (cause) {
    throw new LoginNotKeptError(reasonOf(cause), { cause });
  }
}

export const logInWithSecretKey = async (nsec: string): Promise<void> => addLogin(createNsecLogin(nsec));

export const logInWithExtension = async (signal?: AbortSignal): Promise<void> =>
  addLogin(await createExtensionLogin(), signal);

export async function logInWithAndroidSigner(packageName: string, signal?: AbortSignal): Promise<void> {
  const pubkey = toHexPubkey(await new AndroidSigner(packageName).getPublicKey());
  if (!pubkey) throw new Error(translate(MESSAGES.noAccount));
  await addLogin(newLogin({ type: 'x-android-signer', pubkey, data: { packageName } }), signal);
}

/** With a `bunker://` link from the signer. */
export async function logInWithBunker(link: string, signal?: AbortSignal): Promise<void> {
  const bunker = parseBunkerLink(link);
  if (!bunker) throw new Error('This is not the link of a remote signer');
  const { bunkerPubkey, relays, secret } = bunker;
  if (relays.length === 0) throw new Error(translate(MESSAGES.noRelay));
  const session = { bunkerPubkey, relays, clientSecretKey: generateSecretKey() };
  await withTransport(relays, signal, async (transport) => {
    const client = createClient(transport, session);
    await client.connect(secret);
    await addRemoteLogin(client, session, signal);
  });
}

/**
 * With a link that the signer reads from this screen. Waits for the signer's answer. Without a signal, it times out.
 */
export async function logInWithNostrconnect(
  params: NostrconnectParams,
  signal: AbortSignal = AbortSignal.timeout(HANDSHAKE_TIMEOUT_MS),
  onPhase?: (phase: NostrconnectPhase) => void,
): Promise<void> {
  const { relays, clientSecretKey } = params;
  await withTransport(relays, signal, async (transport) => {
    onPhase?.('awaiting-connect');
    const bunkerPubkey = await waitForSigner(transport, params);
    if (!bunkerPubkey) throw new Error(translate(MESSAGES.signerTimeout));
    onPhase?.('getting-public-key');
    const session = { bunkerPubkey, relays, clientSecretKey };
    await addRemoteLogin(createClient(transport, session), session, signal);
  });
}

interface RemoteSession {
  readonly bunkerPubkey: Pubkey;
  readonly relays: readonly string[];
  readonly clientSecretKey: Uint8Array;
}

const createClient = (transport: Nip46Transport, { bunkerPubkey, clientSecretKey }: RemoteSession): Nip46Client =>
  new Nip46Client({ transport, bunkerPubkey, clientSigner: new SecretKeySigner(clientSecretKey) });

async function addRemoteLogin(
  client: Nip46Client,
  { bunkerPubkey, clientSecretKey, relays }: RemoteSession,
  signal: AbortSignal | undefined,
): Promise<void> {
  const pubkey = parsePubkey(await client.getPublicKey());
  if (!pubkey) throw new Error(translate(MESSAGES.noAccount));
  const data = {
    bunkerPubkey,
    clientNsec: writeBech32('nsec', clientSecretKey),
    relays,
    lacksSignerRelays: true,
  };
  await addLogin(newLogin({ type: 'bunker', pubkey, data }), signal);
}

/** The first signer that knows the link's secret. Undefined if the transport is closed before. */
async function waitForSigner(transport: Nip46Transport, params: NostrconnectParams): Promise<Pubkey | undefined> {
  const { nip44 } = new SecretKeySigner(params.clientSecretKey);
  for await (const frame of transport.req([{ kinds: [ANSWER_KIND], '#p': [params.clientPubkey] }])) {
    if (frame[0] !== 'EVENT') continue;
    const { pubkey, content } = frame[2];
    // Anyone can write to this key.
    const text = await nip44.decrypt(pubkey, content).catch(() => '');
    if (parseJsonObject(text)?.result === params.secret) return parsePubkey(pubkey);
  }
  return undefined;
}

/** Runs `work` with its own transport, which is closed afterwards or when the signal is aborted. */
async function withTransport(
  relays: readonly string[],
  signal: AbortSignal | undefined,
  work: (transport: Nip46Transport) => Promise<void>,
): Promise<void> {
  signal?.throwIfAborted();
  const transport = new Nip46Transport(relays);
  const close = () => transport.close();
  signal?.addEventListener('abort', close, { once: true });
  try {
    await work(transport);
  } catch (error) {
    if (signal?.aborted) throw abortError(signal);
    throw error;
  } finally {
    signal?.removeEventListener('abort', close);
    close();
  }
}

const abortError = ({ reason }: AbortSignal): Error =>
  (reason as Error | undefined)?.name === 'TimeoutError'
    ? new Error(translate(MESSAGES.signerTimeout))
    : new DOMException('The nostrconnect handshake was aborted', 'AbortError');
