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
 * Publishes the relay lists of a new account, and also sends its profile to relays where others search for users.
 * Resolves once nothing can get lost any more. Relays that don't answer get it later.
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
  // These are defaults, not the user's choice, so they don't start the settings sync.
  new ConfigDoc('metadata', user.pubkey, updateConfig).assume(pickDocFields(configSeed, 'metadata'));
  const store = await eventStore;
  const send = async ({ event, relays }: AddressedEvent) => {
    await enqueueOutbox(event, undefined, relays).catch(() => {}); // It is still sent once, below.
    await store.event(event).catch(() => {}); // The relays will have it.
    void deliverEvent(nostr, event, { relays }, TIMEOUT_MS);
  };
  const copies = profile ? [{ event: profile, relays: [...discoverable, ...set.broadcast] }] : [];
  await Promise.all([...events, ...copies].map(send));
}
