// Accounts that have logged out while others stayed. Their data is removed after the page has reloaded, when nothing
// runs for them any more. They stay in this list until then.
import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { LEFT_ACCOUNTS_KEY } from '#src/core/names/storage-keys.ts';

export function leftAccounts(): Pubkey[] {
  try {
    const pubkeys: unknown = JSON.parse(readLocal(LEFT_ACCOUNTS_KEY) ?? '[]');
    return Array.isArray(pubkeys) ? pubkeys.filter((pubkey) => isHex64(pubkey)).map((pubkey) => pubkey as Pubkey) : [];
  } catch {
    return [];
  }
}

export const noteLeftAccount = (pubkey: Pubkey): void => write([...new Set([...leftAccounts(), pubkey])]);
export const settleLeftAccount = (pubkey: Pubkey): void => write(leftAccounts().filter((other) => other !== pubkey));

const write = (pubkeys: readonly Pubkey[]): void =>
  void writeLocal(LEFT_ACCOUNTS_KEY, pubkeys.length > 0 ? JSON.stringify(pubkeys) : null);
