import { getPublicKey } from 'nostr-tools/pure';
import { isSecretKey } from '#src/core/nostr/curve.ts';
import { parseNsec } from '#src/core/nostr/nip19.ts';
import { useActiveNsec } from '#src/accounts/login/current-user.ts';

/** The active account's secret key, if it is stored on this device and unlocked. */
export function useLocalSecretKey(): Uint8Array | undefined {
  const opened = useActiveNsec();
  return secretKeyOf(opened?.nsec, opened?.pubkey);
}

function secretKeyOf(nsec: string | undefined, pubkey: string | undefined): Uint8Array | undefined {
  const secretKey = nsec && parseNsec(nsec);
  // Otherwise, callers have to use the account's signer.
  return secretKey && isSecretKey(secretKey) && getPublicKey(secretKey) === pubkey ? secretKey : undefined;
}
