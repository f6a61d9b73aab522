// The block explorers that the on-chain wallet uses, stored on this device by account.
import { useContext } from 'react';
import { getBuildList } from '#src/core/config/build-config.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { accountScopedKey, ESPLORA_APIS_KEY } from '#src/core/names/storage-keys.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';

export const DEFAULT_ESPLORA_APIS: readonly string[] = getBuildList('BITCOIN_EXPLORERS');

export function getEsploraApis(pubkey: string | undefined): readonly string[] {
  try {
    const stored: unknown = pubkey ? JSON.parse(readLocal(accountScopedKey(ESPLORA_APIS_KEY, pubkey)) ?? '') : [];
    return Array.isArray(stored) && stored.length > 0 ? (stored as string[]) : DEFAULT_ESPLORA_APIS;
  } catch {
    return DEFAULT_ESPLORA_APIS; // None were chosen.
  }
}

export const setEsploraApis = (pubkey: string, apis: readonly string[]): void =>
  void writeLocal(accountScopedKey(ESPLORA_APIS_KEY, pubkey), JSON.stringify(apis));

export const clearEsploraApis = (pubkey: string): void =>
  void writeLocal(accountScopedKey(ESPLORA_APIS_KEY, pubkey), null);

/** Those of the signed-in account. */
export function useEsploraApis(): readonly string[] {
  'use no memo'; // the settings may have changed since the last render
  return getEsploraApis(useContext(CurrentUserContext).user?.pubkey);
}
