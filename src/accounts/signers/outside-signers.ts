// Everything that only accounts with an external key need: a browser extension, an app or a remote signer.
import type { Cipher, Signer } from '#src/core/contracts/signer.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { AndroidSigner } from './android-signer.ts';
import { getBunkerTransport } from './bunker-transports.ts';
import { ExtensionSigner } from './extension-signer.ts';
import { Nip46Client } from './nip46-client.ts';

export interface RemoteSignerAddress {
  readonly bunkerPubkey: string;
  readonly relays: readonly string[];
}

export const openExtension = (): Signer => new ExtensionSigner();

export const openSignerApp = (packageName: string, pubkey: string): Signer => new AndroidSigner(packageName, pubkey);

/** `clientSigner` has the key that identifies this device to the remote signer. */
export function openRemoteSigner(
  { bunkerPubkey, relays }: RemoteSignerAddress,
  clientSigner: Signer & { readonly nip04: Cipher; readonly nip44: Cipher },
  accountPubkey: string,
): Signer {
  syncLog('nip46', `building the app-wide bunker signer (${bunkerPubkey.slice(0, 8)})`);
  const transport = getBunkerTransport(bunkerPubkey, relays);
  return new Nip46Client({ transport, bunkerPubkey, clientSigner, accountPubkey });
}

export const isRemoteSignerConnected = ({ bunkerPubkey, relays }: RemoteSignerAddress): boolean =>
  getBunkerTransport(bunkerPubkey, relays).isConnected;
