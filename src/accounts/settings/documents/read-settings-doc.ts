import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { newerFirst } from '#src/core/relay/newest-editions.ts';
import { allKeyrings, type SettingsDocKey, type SettingsDocName, type SettingsKeys } from '../keys/settings-keyring.ts';
import { APP_DATA_KIND, dTagOf } from '../keys/settings-root.ts';
import { legacySettingsDocTag } from './legacy-settings-docs.ts';
import { hasSplitFields, type SettingsDoc, splitFieldsOf, validateSettingsDoc } from './settings-doc.ts';

export interface SettingsDocContext {
  readonly store: Pick<EventStore, 'query'>;
  /** The account's signer. */
  readonly signer: Signer;
  readonly pubkey: string;
  readonly keys: SettingsKeys;
}

export interface SettingsDocVersion {
  readonly event: Rumor;
  readonly doc: SettingsDoc;
}

/** Earlier editions are read too: one may contain what another device has overwritten. */
const KEPT_EDITIONS = 5;

/** One place where a document can be stored: under the current root, under a former one, or signed by the account. */
interface Source {
  readonly author: string;
  readonly d: string;
  readonly signer: Signer;
  /** How many editions are read. For those signed by the account, the user may have to approve each decryption. */
  readonly limit: number;
}

/** The readable editions on this device, newest first. */
export async function readSettingsDocVersions(
  context: SettingsDocContext,
  name: SettingsDocName,
): Promise<SettingsDocVersion[]> {
  const versions = await Promise.all((await findEditions(context, name)).map((edition) => openEdition(edition, name)));
  return versions.filter((version) => version !== undefined);
}

/** Only the newest edition, because an older one must not be mistaken for it. */
export async function readLatestSettingsDoc(
  context: SettingsDocContext,
  name: SettingsDocName,
): Promise<{ readonly stored?: SettingsDocVersion; readonly unreadable: boolean }> {
  const [newest] = await findEditions(context, name);
  const stored = newest && (await openEdition(newest, name));
  return { stored, unreadable: newest !== undefined && !stored };
}

/** Older editions are useless, and some documents change all the time. */
export async function forgetOldEditions(store: EventStore, keys: SettingsKeys): Promise<void> {
  for (const author of allKeyrings(keys).flatMap(({ byPubkey }) => [...byPubkey.keys()])) {
    const ofDocument = { kinds: [APP_DATA_KIND], authors: [author] };
    const oldest = (await store.query([{ ...ofDocument, limit: KEPT_EDITIONS + 1 }]))[KEPT_EDITIONS];
    if (oldest) await store.remove([{ ...ofDocument, until: oldest.created_at }]);
  }
}

export const settingsDocFilter = ({ pubkey, d }: Pick<SettingsDocKey, 'pubkey' | 'd'>): NostrFilter => ({
  kinds: [APP_DATA_KIND],
  authors: [pubkey],
  '#d': [d],
  limit: 1,
});

/** Filters for all places where a document can be stored. */
export const settingsDocFilters = (context: Omit<SettingsDocContext, 'store'>, name: SettingsDocName): NostrFilter[] =>
  sourcesOf(context, name).map(({ author, d }) => settingsDocFilter({ pubkey: author, d }));

/** The editions sent by relays and those on this device, newest first. `undefined` when the newest can't be read. */
export async function openSettingsDocEditions(
  context: SettingsDocContext,
  name: SettingsDocName,
  fetched: readonly Rumor[],
): Promise<readonly SettingsDocVersion[] | undefined> {
  const editions = await findEditions(context, name, fetched);
  const versions = await Promise.all(editions.map((edition) => openEdition(edition, name)));
  return versions.length > 0 && !versions[0] ? undefined : versions.filter((version) => version !== undefined);
}

/** Older builds stored this document's fields in the metadata document. Whichever was written later counts. */
export function legacySplitFallback(
  name: SettingsDocName,
  split: SettingsDocVersion | undefined,
  metadata: SettingsDocVersion | undefined,
): SettingsDocVersion | undefined {
  if (!metadata || !hasSplitFields(metadata.doc, name)) return split;
  if (split && split.event.created_at >= metadata.event.created_at) return split;
  return { event: metadata.event, doc: splitFieldsOf(metadata.doc, name) };
}

interface Edition {
  readonly event: Rumor;
  readonly source: Source;
}

/** Of two editions with equal timestamps, the one under the later root comes first. */
async function findEditions(
  context: SettingsDocContext,
  name: SettingsDocName,
  fetched: readonly Rumor[] = [],
): Promise<Edition[]> {
  const found = await Promise.all(
    sourcesOf(context, name).map(async (source) => {
      const filter = { ...settingsDocFilter({ pubkey: source.author, d: source.d }), limit: source.limit };
      const stored = await context.store.query([filter]).catch(() => []);
      const events = new Map([...stored, ...fetched].map((event) => [event.id, event]));
      return [...events.values()]
        .filter((event) => isFrom(source, event) && event.content !== '')
        .toSorted(newerFirst)
        .slice(0, source.limit)
        .map((event) => ({ event, source }));
    }),
  );
  return found.flat().toSorted((a, b) => b.event.created_at - a.event.created_at);
}

const sourcesOf = (
  { keys, pubkey, signer }: Omit<SettingsDocContext, 'store'>,
  name: SettingsDocName,
): readonly Source[] => [
  ...[keys.keyring, ...keys.previous].flatMap((keyring) => {
    const key = keyring?.settings[name];
    return key ? [{ author: key.pubkey, d: key.d, signer: key.signer, limit: KEPT_EDITIONS }] : [];
  }),
  { author: pubkey, d: legacySettingsDocTag(name), signer, limit: 1 },
];

const isFrom = ({ author, d }: Source, event: Rumor): boolean =>
  event.kind === APP_DATA_KIND && event.pubkey === author && dTagOf(event) === d;

async function openEdition({ event, source }: Edition, name: SettingsDocName): Promise<SettingsDocVersion | undefined> {
  const { nip44 } = source.signer;
  if (!nip44) return undefined;
  try {
    const fields = parseJsonObject(await nip44.decrypt(source.author, event.content));
    if (!fields) throw new Error('it is no document');
    const { doc, dropped } = validateSettingsDoc(fields);
    if (dropped.length > 0) console.warn(`Ignoring invalid ${name} settings field(s): ${dropped.join(', ')}`);
    return { event, doc };
  } catch (error) {
    console.warn(`Failed to decrypt ${name} settings:`, error);
    return undefined;
  }
}
