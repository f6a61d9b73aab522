import type { Rumor } from '#src/core/contracts/events.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { isSignerSilent } from '../../signers/signer-silence.ts';
import { addRoots, keepKnownRoots, type KnownRoots, NO_ROOTS, type OpenedRoot, readKnownRoots } from './known-roots.ts';
import { deriveSettingsKeyring, type SettingsKeys } from './settings-keyring.ts';
import { parseSettingsRoot, settingsRootEvents, settingsRootFilter } from './settings-root.ts';

const MAX_OPENED = 5;

/** Events that the signer couldn't decrypt. Without this, every read would ask the signer again. */
const unopened = new Set<string>();

/** Call it when the user asks for synced settings: the signer may be running again, or back on this account. */
export const forgetUnopenedRoots = (): void => unopened.clear();

/** The keys of the account's synced documents, from this device's records and its event store. Never rejects. */
export async function readSettingsRoot(
  store: Pick<EventStore, 'query'>,
  signer: Signer,
  pubkey: string,
): Promise<SettingsKeys> {
  // If the stored roots can't be read, nothing is written, because that would overwrite them.
  const stored = await readKnownRoots(pubkey).catch(() => undefined);
  const known = stored ?? NO_ROOTS;
  const events = await store.query([settingsRootFilter(pubkey)]).catch(() => []);
  const { isLate, opened } = await openRoots(settingsRootEvents(events, pubkey), known, signer, pubkey);
  const roots = addRoots(known, opened);
  if (stored && roots !== stored) await keepKnownRoots(pubkey, roots);
  return { ...keysOf(roots), ...(isLate && { isLate }) };
}

export const keysOf = ({ current, previous }: KnownRoots): SettingsKeys => ({
  keyring: current && deriveSettingsKeyring(current.root),
  previous: previous.map(deriveSettingsKeyring),
});

async function openRoots(
  events: readonly Rumor[],
  { current }: KnownRoots,
  { nip44 }: Signer,
  pubkey: string,
): Promise<{ readonly opened: readonly OpenedRoot[]; readonly isLate: boolean }> {
  const opened: OpenedRoot[] = [];
  for (const { id, created_at, content } of events.slice(0, MAX_OPENED)) {
    if (!nip44 || id === current?.eventId || unopened.has(id)) continue;
    try {
      const root = parseSettingsRoot(await nip44.decrypt(pubkey, content));
      if (!root) throw new Error('it holds no root');
      opened.push({ root, eventId: id, createdAt: created_at });
    } catch (error) {
      if (isSignerSilent(error)) return { opened, isLate: true };
      registerExitReset('unopened settings roots', forgetUnopenedRoots);
      unopened.add(id);
      console.warn('Failed to decrypt the settings root:', error);
    }
  }
  return { opened, isLate: false };
}
