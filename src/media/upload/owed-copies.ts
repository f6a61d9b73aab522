// Copies of uploaded files that a media server still lacks, because it was down. The upload itself has succeeded.
import { deviceMs } from '#src/core/clock.ts';
import { OWED_COPIES_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';

export interface OwedCopy {
  /** The account that has uploaded the file. */
  readonly pubkey: string;
  readonly server: string;
  /** Where the server can fetch the file. */
  readonly url: string;
  readonly hash: string;
  /** Allows nothing but this upload. Signed in advance, because a signer may ask the user each time. */
  readonly authorization: string;
  /** Until when the server should keep the file, in Unix seconds. */
  readonly expiration?: number | undefined;
  readonly sinceMs: number;
  readonly attempts: number;
  /** Not asked before this time. */
  readonly dueMs: number;
}

const MINUTE_MS = 60_000;
const LONGEST_PAUSE_MS = 6 * 60 * MINUTE_MS;

const owed = new KvPrefixMap<OwedCopy>({ prefix: OWED_COPIES_PREFIX });

// Begins with the account, so that the record is removed with its data.
const idOf = ({ hash, pubkey, server }: OwedCopy): string => `${pubkey}:${hash}:${server}`;

export const owedCopiesReady = (): Promise<void> => owed.ready();

export const owedCopiesOf = (pubkey: string): OwedCopy[] =>
  owed.ids().flatMap((id) => {
    const copy = owed.get(id);
    return copy?.pubkey === pubkey ? copy : [];
  });

export const oweCopy = (copy: OwedCopy): void => owed.set(idOf(copy), copy);

export const dropOwedCopy = (copy: OwedCopy): void => owed.delete(idOf(copy));

/** After a failed attempt, the server gets more and more time. */
export function postponeCopy(copy: OwedCopy): void {
  const pauseMs = Math.min(MINUTE_MS * 2 ** copy.attempts, LONGEST_PAUSE_MS);
  oweCopy({ ...copy, attempts: copy.attempts + 1, dueMs: deviceMs() + pauseMs });
}

/** A later date was stored by a clock that was ahead. */
export const isDue = ({ dueMs }: OwedCopy): boolean => dueMs <= deviceMs() || dueMs > deviceMs() + LONGEST_PAUSE_MS;

/** For files that are being deleted. */
export async function forgetOwedCopies(hashes: readonly string[]): Promise<void> {
  await owed.ready();
  for (const id of owed.ids()) {
    const copy = owed.get(id);
    if (copy && hashes.includes(copy.hash)) dropOwedCopy(copy);
  }
}
