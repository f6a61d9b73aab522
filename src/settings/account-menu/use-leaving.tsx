import { useRef, useState, type ReactNode } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { switchToLogin } from '#src/accounts/login/switch-account.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { sleep } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { listOutbox } from '#src/core/publish/outbox.ts';
import { isRelayInUse } from '#src/core/publish/owed-events.ts';
import { sendOutboxNow } from '#src/core/publish/send-outbox.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import {
  countUnsentMessages,
  discardUnsentMessages,
  NOTHING_UNSENT,
  sendLastWords,
  type Unsent,
} from '#src/onboarding/logout/last-words.ts';
import { logOut } from '#src/onboarding/logout/log-out.ts';
import { UnsentDialog } from './unsent-dialog.tsx';

/** How long a switch to another account waits for relays. */
const SENDING_MS = 2_000;
/** Usually there is nothing to wait for, and the dialog must not flash up. */
const PATIENCE_MS = 400;

const isNothing = (unsent: Unsent | 'unknown'): boolean =>
  unsent !== 'unknown' && Object.values(unsent).every((left) => !left);

interface Question {
  /** Undefined while it is being sent. */
  readonly unsent?: Unsent | 'unknown';
  readonly nextLoginId?: string | undefined;
}

/** Switches to another account or logs out. First sends what exists only on this device, and asks about the rest. */
export function useLeaving(onLeave: () => void) {
  const { nostr } = useNostr();
  const settings = useAppContext();
  const pubkey = useCurrentUser().user?.pubkey;
  const [question, setQuestion] = useState<Question>();
  /** Increased when the user cancels. */
  const attempt = useRef(0);

  const go = (nextLoginId?: string) => (nextLoginId ? switchToLogin(nextLoginId) : logOut());
  const goWithout = async ({ nextLoginId, unsent }: Question) => {
    if (pubkey && !nextLoginId && typeof unsent === 'object' && unsent.messages) await discardUnsentMessages(pubkey);
    await go(nextLoginId);
  };
  const leave = async (nextLoginId?: string) => {
    onLeave();
    if (!pubkey) return go(nextLoginId);
    const thisAttempt = ++attempt.current;
    const isWanted = () => attempt.current === thisAttempt;
    const asking = nextLoginId ? findWaiting(nostr, pubkey) : sendLastWords(nostr, pubkey, settings);
    let isSending = true;
    void sleep(PATIENCE_MS).then(() => isSending && isWanted() && setQuestion({ nextLoginId }));
    // The user must be able to leave even if the device can't read its data. Switching accounts loses nothing.
    const unsent = await asking.catch(() => (nextLoginId ? NOTHING_UNSENT : 'unknown'));
    isSending = false;
    if (!isWanted()) return undefined;
    return isNothing(unsent) ? go(nextLoginId) : setQuestion({ unsent, nextLoginId });
  };
  const stay = () => {
    attempt.current++;
    setQuestion(undefined);
  };
  const dialog: ReactNode = question && (
    <UnsentDialog
      unsent={question.unsent}
      isStaying={question.nextLoginId !== undefined}
      onClose={stay}
      onLeave={() => void goWithout(question)}
    />
  );
  return { dialog, leave };
}

/** What is only sent when the user comes back to the account. */
async function findWaiting(nostr: RelayPool, pubkey: Pubkey): Promise<Unsent> {
  await sendOutboxNow(nostr, SENDING_MS);
  const [messages, events] = await Promise.all([countUnsentMessages(pubkey), listOutbox()]);
  // Messages in groups show that themselves. What relays refuse, or only relays that are gone lack, would cause this
  // question each time.
  const hasChanges = events.some(
    ({ account, refusedAt, relay, relays = nostr.writeRelays }) =>
      account === pubkey && !relay && !refusedAt && relays.some((url) => isRelayInUse(url, nostr.writeRelays)),
  );
  return { ...NOTHING_UNSENT, messages, hasChanges };
}
