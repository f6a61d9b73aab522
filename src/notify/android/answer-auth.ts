// Relays ask the Android app's service who is there. It has no keys of streams, and perhaps none of the account's, so the
// page answers for it while it can.
import { nowSeconds } from '#src/core/clock.ts';
import { normalizeRelayUrl } from '#src/core/config/relay-url.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { onNativeEvent } from '#src/core/native/native-plugin.ts';
import { NOTIFICATION_PLUGIN } from '#src/core/native/notification-service.ts';
import { signStreamAuthBatches, streamAuthTemplate } from '#src/core/relay/stream-auth.ts';
import { unwrapSigner } from '#src/accounts/signers/signer-with-nudge.ts';
import { notificationService } from './service-plugin.ts';

interface Challenge {
  readonly relayUrl: string;
  readonly challenge: string;
  /** Who is to answer; both unless one of them is false. */
  readonly user?: boolean;
  readonly streams?: boolean;
}

/** `allowed`: the relays that the account uses. Others learn nothing of it. */
export const answerNativeAuth = (signer: Signer, allowed: ReadonlySet<string>): Release =>
  onNativeEvent<Challenge>(NOTIFICATION_PLUGIN, 'authChallenge', (request) => {
    const relay = normalizeRelayUrl(request.relayUrl);
    if (!relay || !allowed.has(relay)) {
      console.warn('[native-notif] ignoring AUTH for unknown relay:', request.relayUrl);
      return;
    }
    void answer(request, signer);
  });

async function answer({ challenge, relayUrl, streams, user }: Challenge, signer: Signer): Promise<void> {
  if (streams !== false) {
    try {
      for await (const events of signStreamAuthBatches(challenge, relayUrl)) {
        for (const event of events) await notificationService.submitAuth({ relayUrl, event });
      }
    } catch (error) {
      console.warn('[native-notif] stream AUTH signing failed:', error);
    }
  }
  if (user === false) return;
  try {
    // Nobody is told that a signer is slow: nobody may be there.
    const event = await unwrapSigner(signer).signEvent(streamAuthTemplate(challenge, relayUrl, nowSeconds()));
    await notificationService.submitAuth({ relayUrl, event });
  } catch (error) {
    console.warn('[native-notif] AUTH signing failed:', error);
  }
}
