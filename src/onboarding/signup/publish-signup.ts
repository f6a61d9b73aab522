import type { AppContextValue } from '#src/core/config/app-context.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { deliverEvent } from '#src/core/publish/deliver-event.ts';
import { enqueueOutbox } from '#src/core/publish/outbox.ts';
import type { Publisher } from '#src/core/publish/publish-event.ts';
import { ConfigDoc } from '#src/accounts/settings/sync/config-doc.ts';
import { pickDocFields } from '#src/accounts/settings/sync/config-fields.ts';
import { buildSignupRelayEvents, type AddressedEvent, type SignupRelaySet } from './signup-relays.ts';

const TIMEOUT_MS = 8_000;

/**
 * Tells where the new account is at home, and shows its profile also where others look for people. Resolves when nothing
 * of it can be lost any more; a relay that does not answer gets it later.
 */
export async function publishSignup(
  { nostr, eventStore, user }: Publisher,
  { updateConfig }: Pick<AppContextValue, 'updateConfig'>,
  set: SignupRelaySet,
  profile?: NostrEvent,
): Promise<void> {
  if (!user) return;
  const { events, configSeed, discoverable } = await buildSignupRelayEvents(user.signer, set);
  updateConfig((config) => ({ ...config, ...configSeed }));
  // Nobody has chosen them, so they don't begin the account's synced settings.
  new ConfigDoc('metadata', user.pubkey, updateConfig).assume(pickDocFields(configSeed, 'metadata'));
  const store = await eventStore;
  const send = async ({ event, relays }: AddressedEvent) => {
    await enqueueOutbox(event, undefined, relays).catch(() => {}); // There is still the one try that follows.
    await store.event(event).catch(() => {}); // The relays will have it.
    void deliverEvent(nostr, event, { relays }, TIMEOUT_MS);
  };
  const copies = profile ? [{ event: profile, relays: [...discoverable, ...set.broadcast] }] : [];
  await Promise.all([...events, ...copies].map(send));
}
