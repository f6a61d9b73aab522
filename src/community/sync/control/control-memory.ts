// What one fold of a community leaves for the next: the newest edition of each entity, and hints for entities whose
// editions have gone missing since.
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { parseJsonObject } from '#src/core/local-storage.ts';
import { CONTROL_HINTS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { RANKED_EDITION_KINDS } from '#src/community/protocol/editions/edition-floor.ts';
import { controlSnapshotHints } from '#src/community/protocol/editions/snapshot-hints.ts';
import type {
  Community,
  ControlSnapshotHints,
  ControlState,
  EditionFloor,
  Epoch,
  Hex64,
} from '#src/community/protocol/types.ts';

interface CommunityFloors {
  readonly rootEpoch: Epoch;
  readonly floors: Map<Hex64, EditionFloor>;
}

/** Each root begins anew: what counts then is what came along. */
const floorsOf = new Map<CommunityId, CommunityFloors>();
const hintTexts = new KvPrefixMap<string>({ prefix: CONTROL_HINTS_PREFIX });
const parsedHints = new Map<CommunityId, { readonly text: string; readonly hints?: ControlSnapshotHints }>();

/** Resolves when `storedControlHints` knows what the device has kept. */
export function controlHintsReady(): Promise<void> {
  registerExitReset('control state', resetControlCaches);
  return hintTexts.ready();
}

export function controlFloorsFor({
  idHex,
  rootEpoch,
}: Pick<Community, 'idHex' | 'rootEpoch'>): Map<Hex64, EditionFloor> {
  const known = floorsOf.get(idHex);
  if (known?.rootEpoch === rootEpoch) return known.floors;
  const floors = new Map<Hex64, EditionFloor>();
  // A screen may still show the community as it was before.
  if (!known || known.rootEpoch < rootEpoch) floorsOf.set(idHex, { rootEpoch, floors });
  return floors;
}

export function storedControlHints(idHex: CommunityId): ControlSnapshotHints | undefined {
  const text = hintTexts.get(idHex);
  if (text === undefined) return undefined;
  const known = parsedHints.get(idHex);
  if (known?.text === text) return known.hints;
  const hints = parseHints(text);
  parsedHints.set(idHex, { text, hints });
  return hints;
}

/** Changes `floors`, which are those of the community. */
export function updateFloorsAndHints(
  { idHex }: Pick<Community, 'idHex'>,
  floors: Map<Hex64, EditionFloor>,
  state: ControlState,
): void {
  for (const [entity, head] of state.heads) if (replacesFloor(head, floors.get(entity))) floors.set(entity, head);
  const hints = controlSnapshotHints(state, storedControlHints(idHex));
  const text = hints && writeHints(hints);
  if (text !== undefined && text !== hintTexts.get(idHex)) hintTexts.set(idHex, text);
}

export function resetControlCaches(): void {
  floorsOf.clear();
  hintTexts.reset();
  parsedHints.clear();
}

function replacesFloor(head: EditionFloor, floor: EditionFloor | undefined): boolean {
  if (!floor) return true;
  if (isRanked(floor) && !isRanked(head)) return false;
  return head.version > floor.version || head.rebased === true || (isRanked(head) && !isRanked(floor));
}

const isRanked = ({ vsk }: EditionFloor): boolean => vsk !== undefined && RANKED_EDITION_KINDS.has(vsk);

/** Stands for a big integer. */
const BIG = '$big';

const writeHints = ({ banned, ...hints }: ControlSnapshotHints): string =>
  JSON.stringify({ ...hints, ...(banned && { banned: [...banned] }) }, (_name, value: unknown) => {
    if (typeof value === 'bigint') return { [BIG]: value.toString() };
    // In what other people have written it would be read back as a number.
    return typeof value === 'object' && value !== null && BIG in value ? undefined : value;
  });

function parseHints(text: string): ControlSnapshotHints | undefined {
  const revived = parseJsonObject(text);
  if (!revived) return undefined;
  const hints = reviveBig(revived) as Omit<ControlSnapshotHints, 'banned'> & { readonly banned?: unknown };
  const { banned, ...rest } = hints;
  return { ...rest, ...(Array.isArray(banned) && { banned: new Set(banned) }) };
}

function reviveBig(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map(reviveBig);
  const digits = (value as Record<string, unknown>)[BIG];
  if (typeof digits === 'string' && /^\d+$/.test(digits)) return BigInt(digits);
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, reviveBig(member)]));
}
