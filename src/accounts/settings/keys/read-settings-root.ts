import type { Rumor } from '#src/core/contracts/events.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { isSignerSilent } from '../../signers/signer-silence.ts';
import { addRoots, keepKnownRoots, type KnownRoots, NO_ROOTS, type OpenedRoot, readKnownRoots } from './known-roots.ts';
import { deriveSettingsKeyring, type SettingsKeys } from './settings-keyring.ts';
import { parseSettingsRoot, settingsRootEvents, settingsRootFilter } from './settings-root.ts';

const MAX_OPENED = 5;

/** Events that the signer did not open. It must not be asked for them with every read. */
const unopened = new Set<string>();

/** For when a person asks: the signer may have been woken since, or switched back to this account. */
export const forgetUnopenedRoots = (): void => unopened.clear();

/** The account's keys, from what this device knows and what its event store holds. It never fails. */
export async function readSettingsRoot(
  store: Pick<EventStore, 'query'>,
  signer: Signer,
  pubkey: string,
): Promise<SettingsKeys> {
  // Without what is stored nothing is stored either: it would take the place of older roots.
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
