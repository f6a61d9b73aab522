// The calls that this tab has started, because it also receives its own copies for the account's other devices. They
// are kept across a reload.
import { BoundedSet } from '#src/core/bounded-set.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { accountScopedKey, OWN_DM_CALLS_KEY } from '#src/core/names/storage-keys.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';

const MAX_CALLS = 32;

export interface OwnCalls {
  readonly has: (callId: Hex64) => boolean;
  readonly add: (callId: Hex64) => void;
}

export function ownCallsOfTab(account: Pubkey): OwnCalls {
  const key = accountScopedKey(OWN_DM_CALLS_KEY, account);
  const calls = new BoundedSet<Hex64>(MAX_CALLS, storedCalls(key));
  return {
    has: (callId) => calls.has(callId),
    add(callId) {
      calls.add(callId);
      try {
        sessionStorage.setItem(key, JSON.stringify([...calls]));
      } catch {
        // Without storage, they are only known until the page reloads.
      }
    },
  };
}

function storedCalls(key: string): Hex64[] {
  try {
    const stored: unknown = JSON.parse(sessionStorage.getItem(key) ?? '[]');
    return Array.isArray(stored) ? stored.filter((each) => typeof each === 'string') : [];
  } catch {
    return [];
  }
}
