import { useSetting } from '#src/core/config/use-setting.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { logOut } from '../logout/log-out.ts';
import {
  logInWithAndroidSigner,
  logInWithBunker,
  logInWithExtension,
  logInWithNostrconnect,
  logInWithSecretKey,
} from './log-in.ts';
import { meetingRelays } from './signer-relays.ts';

const ACTIONS = {
  nsec: logInWithSecretKey,
  bunker: logInWithBunker,
  extension: logInWithExtension,
  androidSigner: logInWithAndroidSigner,
  nostrconnect: logInWithNostrconnect,
  logout: logOut,
};

/** All ways to log in, and the logout. Each rejects with the original error. */
export function useLoginActions() {
  const appRelays = useSetting('appRelays');
  return { ...ACTIONS, getRelayUrls: (): readonly RelayUrl[] => meetingRelays(appRelays) };
}
