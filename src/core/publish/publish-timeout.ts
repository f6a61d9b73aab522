import type { LoginMethod } from '../contracts/account.ts';

const TIMEOUT_MS = 8_000;
/** The relay may require a login first, and a remote signer may have to ask the user. */
const ASKING_TIMEOUT_MS = 30_000;

/** How long a relay may take to accept an event, depending on how the account signs. */
export const publishTimeoutFor = (method: LoginMethod | undefined): number =>
  method === 'nsec' || method === 'extension' ? TIMEOUT_MS : ASKING_TIMEOUT_MS;
