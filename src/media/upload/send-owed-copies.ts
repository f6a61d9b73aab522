import { useContext, useEffect, useEffectEvent } from 'react';
import { deviceMs, nowSeconds } from '#src/core/clock.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { resolveBlossomServers } from '#src/core/media/media-servers.ts';
import { owedCopiesLock } from '#src/core/names/locks.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { ifTabLockIsFree } from '#src/core/publish/tab-locks.ts';
import { watchUnsent } from '#src/core/publish/watch-unsent.ts';
import { dropOwedCopy, isDue, owedCopiesOf, owedCopiesReady, postponeCopy, type OwedCopy } from './owed-copies.ts';
import { askForMirror, isRefusal, OWED_FOR_MS } from './upload-to-blossom.ts';

/** Asks media servers that were down during an upload for their copies. */
export function OwedCopies(): null {
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  const { servers } = resolveBlossomServers(useSetting('blossomServerMetadata'));
  const send = useEffectEvent((owner: string) => sendOwedCopies(owner, servers));
  useEffect(() => {
    if (!pubkey) return undefined;
    return watchUnsent({
      ready: owedCopiesReady,
      isWaiting: () => owedCopiesOf(pubkey).some(isDue),
      send: () => void ifTabLockIsFree(owedCopiesLock(pubkey), () => send(pubkey)),
    });
  }, [pubkey]);
  return null;
}

/** `servers`: those that the account uses now. Others get nothing any more. Never rejects. */
export async function sendOwedCopies(pubkey: string, servers: readonly string[]): Promise<void> {
  const isUsed = ({ server }: OwedCopy) => servers.includes(server);
  const due = owedCopiesOf(pubkey).filter(isDue);
  for (const copy of due) if (!isUsed(copy)) dropOwedCopy(copy);
  await Promise.all(due.filter(isUsed).map(sendOwedCopy));
}

async function sendOwedCopy(copy: OwedCopy): Promise<void> {
  const isPast = copy.sinceMs + OWED_FOR_MS < deviceMs() || (copy.expiration ?? Infinity) < nowSeconds();
  if (isPast) return dropOwedCopy(copy);
  try {
    await askForMirror(copy);
    dropOwedCopy(copy);
  } catch (error) {
    if (isRefusal(error)) dropOwedCopy(copy);
    else postponeCopy(copy);
  }
}
