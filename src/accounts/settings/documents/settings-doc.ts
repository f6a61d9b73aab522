// What the synced settings documents hold. A document is a JSON object; it may have fields that only a newer build
// knows, and they stay in it.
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
  /** The order of the rail as older builds wrote it. */
  readonly railOrder?: readonly string[];
  /** When the document was written, in milliseconds of the writer's clock. */
  readonly lastSync?: number;
  readonly builtOn?: Ancestry;
}

/** Which editions the writer knew. Without it nobody could tell a change taken back from one made at the same time. */
export interface Ancestry {
  /** The `created_at` of the edition. Builds that don't know this field may carry it on into another edition. */
  readonly at: number;
  /** The beginnings of their ids, the newest first. */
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

/** The first document held everything once. These fields may still be found there. */
const SPLIT_FIELDS: Readonly<Partial<Record<SettingsDocName, readonly (keyof SettingsDoc)[]>>> = {
  rail: ['railLayout', 'railOrder', 'topicSubscriptions', 'definitions', 'definitionsAutoAttach'],
  'read-state': ['readState'],
  notifications: ['notifLevels', 'mutedCommunities', 'mutedChannels'],
  dms: ['dmProtocol', 'pinnedDms', 'closedDms', 'acceptedDms', 'startedDms'],
  reactions: ['frequentReactions'],
};
const ALL_SPLIT_FIELDS: readonly string[] = Object.values(SPLIT_FIELDS).flat();

/** A field of the wrong type costs only itself. */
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

/** The document with these fields in place of its own. */
export function mergeSettingsDoc(name: SettingsDocName, doc: SettingsDoc, patch: SettingsDoc): SettingsDoc {
  const { builtOn: _, ...merged } = { ...doc, ...patch };
  if (name !== 'metadata') return merged;
  const fields = Object.entries(merged).filter(([field]) => !ALL_SPLIT_FIELDS.includes(field));
  return { ...Object.fromEntries(fields), lastSync: deviceMs() };
}

export const hasSplitFields = (doc: SettingsDoc, name: SettingsDocName): boolean =>
  Object.keys(splitFieldsOf(doc, name)).length > 0;

/** What the first document of an older build says of another one. */
export const splitFieldsOf = (doc: SettingsDoc, name: SettingsDocName): SettingsDoc =>
  Object.fromEntries(
    (SPLIT_FIELDS[name] ?? []).flatMap((field) => (doc[field] === undefined ? [] : [[field, doc[field]]])),
  );

export function railLayoutOf({ railLayout, railOrder }: SettingsDoc): readonly RailItem[] | undefined {
  if (railLayout?.length || !railOrder?.length) return railLayout;
  return railOrder.map((key) => ({ type: 'item', key }));
}
