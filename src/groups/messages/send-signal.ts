import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { EventTemplate } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { isStrangeRelay } from '#src/core/relay/strange-relays.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { signalSigner } from '#src/accounts/signers/signal-signer.ts';

const TIMEOUT_MS = 6_000;

/** Sends a short-lived signal. Never rejects, because the next signal replaces it. */
export async function sendSignal(
  nostr: Pick<RelayPool, 'relay'>,
  relayUrl: RelayUrl,
  user: SignedInUser,
  template: EventTemplate,
  signal?: AbortSignal,
): Promise<void> {
  if (isStrangeRelay(relayUrl)) return;
  try {
    const event = await signalSigner(user).signEvent(template);
    signal?.throwIfAborted();
    await nostr.relay(relayUrl).event(event, { signal: AbortSignal.timeout(TIMEOUT_MS) });
  } catch {
    // The next signal may get through.
  }
}
