import { useEffect, useSyncExternalStore } from 'react';
import { openLoginKey, type LoginRecord } from '#src/accounts/login/login-record.ts';
import { getLogins, readStoredLogins, storeLogins, subscribeLogins } from '#src/accounts/login/logins.ts';
import { getBunkerTransport } from '#src/accounts/signers/bunker-transports.ts';
import { isAccountLeft } from '#src/accounts/signers/left-accounts.ts';
import { Nip46Client } from '#src/accounts/signers/nip46-client.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { sessionRelaySet } from './signer-relays.ts';

type RemoteLogin = Extract<LoginRecord, { readonly type: 'bunker' }>;

/**
 * Asks the signer of a new login which relays it uses. Many signers don't support this request, so logging in doesn't
 * wait for it.
 */
export function LearnSignerRelays(): null {
  const [login] = useSyncExternalStore(subscribeLogins, getLogins);
  useEffect(() => {
    if (login?.type !== 'bunker' || !login.data.lacksSignerRelays) return;
    learnSignerRelays(login).catch(() => {}); // The next page load tries again.
  }, [login]);
  return null;
}

/** Adds the signer's relays to the login. All of them are used from the next page load on. */
async function learnSignerRelays(login: RemoteLogin): Promise<void> {
  const { bunkerPubkey, relays: known } = login.data;
  const transport = getBunkerTransport(bunkerPubkey, known);
  // A separate client, because a request without an answer would block others.
  const client = new Nip46Client({
    transport,
    bunkerPubkey,
    clientSigner: new SecretKeySigner(() => openLoginKey(login)),
  });
  const relays = await sessionRelaySet(client, known);
  const stored = await readStoredLogins();
  if (isAccountLeft(login.pubkey)) return;
  await storeLogins(
    stored.map((each) =>
      each.id === login.id && each.type === 'bunker'
        ? { ...each, data: { ...each.data, relays, lacksSignerRelays: false } }
        : each,
    ),
  );
}
