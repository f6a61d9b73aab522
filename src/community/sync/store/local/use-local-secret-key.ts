import { decode } from 'nostr-tools/nip19';
import { getPublicKey } from 'nostr-tools/pure';
import { useActiveNsec } from '#src/accounts/login/current-user.ts';

/** The active account's secret key, when it lies on this device and has been opened. */
export function useLocalSecretKey(): Uint8Array | undefined {
  const opened = useActiveNsec();
  return secretKeyOf(opened?.nsec, opened?.pubkey);
}

function secretKeyOf(nsec: string | undefined, pubkey: string | undefined): Uint8Array | undefined {
  if (!nsec) return undefined;
  try {
    const decoded = decode(nsec);
    return decoded.type === 'nsec' && getPublicKey(decoded.data) === pubkey ? decoded.data : undefined;
  } catch {
    return undefined; // Whoever needs the key asks the account's signer instead.
  }
}
