// Relays ask the Android app's service to log in. It has no stream keys and possibly not the account's key, so the page
// signs the logins while it can.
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
  /** Who must log in: both, unless one of them is false. */
  readonly user?: boolean;
  readonly streams?: boolean;
}

/** `allowed`: the relays that the account uses. It doesn't log in to any others. */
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
    // Without a notice for a slow signer, because the user may be away.
    const event = await unwrapSigner(signer).signEvent(streamAuthTemplate(challenge, relayUrl, nowSeconds()));
    await notificationService.submitAuth({ relayUrl, event });
  } catch (error) {
    console.warn('[native-notif] AUTH signing failed:', error);
  }
}
