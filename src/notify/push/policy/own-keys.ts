// The keys with which a notifier can decrypt the account's private messages while no page is open.
import { bytesToHex } from '@noble/hashes/utils.js';
import { openLoginKey } from '#src/accounts/login/login-record.ts';
import { getLogins } from '#src/accounts/login/logins.ts';

export interface OwnKeys {
  /** Hex, like all keys here. */
  readonly sk?: string;
  readonly nip46?: { readonly clientSk: string; readonly bunkerPubkey: string; readonly relays: readonly string[] };
}

/** The keys of the active account; empty when its key is elsewhere or can't be decrypted now. */
export async function openOwnKeys(): Promise<OwnKeys> {
  const [login] = getLogins();
  try {
    if (login?.type === 'nsec') return { sk: bytesToHex(await openLoginKey(login)) };
    if (login?.type !== 'bunker') return {};
    const relays = login.data.relays.filter(Boolean);
    if (relays.length === 0) return {};
    const clientSk = bytesToHex(await openLoginKey(login));
    return { nip46: { clientSk, bunkerPubkey: login.data.bunkerPubkey, relays } };
  } catch {
    return {}; // Notifications then only say that a private message has arrived.
  }
}
