// The contents of the synced settings documents. A document is a JSON object. Fields that only a newer build knows are
// preserved.
import { deviceMs } from '#src/core/clock.ts';
import type { AppConfig, RailItem } from '#src/core/config/app-config.ts';
import { APP_CONFIG_SHAPES } from '#src/core/config/stored-app-config.ts';
import { list, number, object, optional, record, type Shape, text, WRONG } from '#src/core/shapes.ts';
import type { SettingsDocName } from '../keys/settings-keyring.ts';
import type { ReadStateMap } from '../../read-marks/read-state-context.ts';

/** How often the account uses an emoji. */
export interface SyncedReaction {
  readonly key: string;
  readonly url?: string | undefined;
  readonly pickerId?: string | undefined;
  readonly count: number;
  readonly usedAt: number;
}

export interface SettingsDoc extends Partial<AppConfig> {
  readonly readState?: ReadStateMap;
  readonly frequentReactions?: readonly SyncedReaction[];
  /** The order of the navigation rail, as written by older builds. */
  readonly railOrder?: readonly string[];
  /** When the document was written, in milliseconds of the writer's clock. */
  readonly lastSync?: number;
  readonly builtOn?: Ancestry;
}

/** The editions that the writer knew. Without them, an undone change would look the same as one made concurrently. */
export interface Ancestry {
  /**
   * The `created_at` of the edition with this list. Builds that don't know the field may copy it to later editions,
   * where it is wrong.
   */
  readonly at: number;
  /** The beginnings of the editions' ids, newest first. */
  readonly ids: readonly string[];
}

const SHAPES: Readonly<Record<string, Shape<unknown>>> = {
  ...APP_CONFIG_SHAPES,
  readState: record(number),
  frequentReactions: list(
    object({
      key: text,
      url: optional(text),
      pickerId: optional(text),
      count: number,
      usedAt: number,
    }),
  ),
  railOrder: list(text),
  lastSync: number,
  builtOn: object({ at: number, ids: list(text) }),
};

/** The metadata document once contained everything. These fields may still be found there. */
const SPLIT_FIELDS: Readonly<Partial<Record<SettingsDocName, readonly (keyof SettingsDoc)[]>>> = {
  rail: ['railLayout', 'railOrder', 'topicSubscriptions', 'definitions', 'definitionsAutoAttach'],
  'read-state': ['readState'],
  notifications: ['notifLevels', 'mutedCommunities', 'mutedChannels'],
  dms: ['dmProtocol', 'pinnedDms', 'closedDms', 'acceptedDms', 'startedDms'],
  reactions: ['frequentReactions'],
};
const ALL_SPLIT_FIELDS: readonly string[] = Object.values(SPLIT_FIELDS).flat();

/** A field with a wrong type is dropped; the others stay. */
export function validateSettingsDoc(value: Readonly<Record<string, unknown>>): {
  readonly doc: SettingsDoc;
  readonly dropped: readonly string[];
} {
  const dropped: string[] = [];
  const fields = Object.entries(value).flatMap(([field, content]) => {
    const shape = Object.hasOwn(SHAPES, field) ? SHAPES[field] : undefined;
    const read = shape ? shape(content) : content;
    if (read !== WRONG) return [[field, read]];
    dropped.push(field);
    return [];
  });
  return { doc: Object.fromEntries(fields) as SettingsDoc, dropped };
}

/** The document with these fields replaced. */
export function mergeSettingsDoc(name: SettingsDocName, doc: SettingsDoc, patch: SettingsDoc): SettingsDoc {
  const { builtOn: _, ...merged } = { ...doc, ...patch };
  if (name !== 'metadata') return merged;
  const fields = Object.entries(merged).filter(([field]) => !ALL_SPLIT_FIELDS.includes(field));
  return { ...Object.fromEntries(fields), lastSync: deviceMs() };
}

export const hasSplitFields = (doc: SettingsDoc, name: SettingsDocName): boolean =>
  Object.keys(splitFieldsOf(doc, name)).length > 0;

/** The fields of another document that an older build stored in the metadata document. */
export const splitFieldsOf = (doc: SettingsDoc, name: SettingsDocName): SettingsDoc =>
  Object.fromEntries(
    (SPLIT_FIELDS[name] ?? []).flatMap((field) => (doc[field] === undefined ? [] : [[field, doc[field]]])),
  );

export function railLayoutOf({ railLayout, railOrder }: SettingsDoc): readonly RailItem[] | undefined {
  if (railLayout?.length || !railOrder?.length) return railLayout;
  return railOrder.map((key) => ({ type: 'item', key }));
}
