// How far each relay has been read for an account's private messages: forwards by the inbox scan, backwards by the
// history walk. It is stored on the device.
import { deviceMs, nowSeconds } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { dmCursorName } from '#src/core/names/kv-prefixes.ts';
import { type ReadAnswer, ReadPositions } from '#src/core/relay/read-positions.ts';

type PerRelay = Readonly<Record<string, number>>;

export interface DmSyncCursor {
  readonly version?: number;
  /** The scan requests wraps from this date on, in unix seconds. */
  readonly relayNewest?: PerRelay;
  /** When a scan last covered the whole period in which new wraps can be dated, in milliseconds. */
  readonly relayFullScanAt?: PerRelay;
  /** The history has been read back to this date, in unix seconds. */
  readonly relayOldest?: PerRelay;
  /** When the relay had nothing older, in milliseconds. */
  readonly relayExhaustedAt?: PerRelay;
}

/** Earlier versions could record histories with gaps as complete, so they are read again. */
const VERSION = 3;

const cursors = new ReadPositions<DmSyncCursor>({
  nameOf: dmCursorName,
  parse: parseDmCursor,
  restore: (now, before, relay) =>
    mapFields((name) => {
      const { [relay]: _, ...others } = now?.[name] ?? {};
      const value = before?.[name]?.[relay];
      return value === undefined ? others : { ...others, [relay]: value };
    }),
});

export const readDmCursor = async (pubkey: Pubkey): Promise<DmSyncCursor> => (await cursors.load(pubkey)) ?? {};

/**
 * Merges new progress. Relays that the account no longer uses are dropped, because they may have more when they are
 * added again.
 */
export async function mergeDmCursor(pubkey: Pubkey, answer: ReadAnswer, update: DmSyncCursor): Promise<void> {
  await cursors.advance(pubkey, answer, (stored) =>
    mapFields((name) => {
      const [before, read] = [stored?.[name] ?? {}, update[name] ?? {}];
      const choose = name === 'relayOldest' ? Math.min : Math.max;
      const values = answer.relays.flatMap((relay) => {
        const known = [before[relay], read[relay]].filter((value) => value !== undefined);
        return known.length > 0 ? [[relay, choose(...known)] as const] : [];
      });
      return Object.fromEntries(values);
    }),
  );
}

function parseDmCursor(value: unknown): DmSyncCursor {
  const stored = value as DmSyncCursor | undefined;
  // Anyone can date a wrap years ahead, and nothing would be requested until then.
  const relayNewest = mapValues(stored?.relayNewest, (secs) => Math.min(secs, nowSeconds()));
  // Without a newest date the next scan starts from the newest wraps, which would leave a gap above the history.
  const historyOf = (values: PerRelay | undefined): PerRelay =>
    stored?.version === VERSION
      ? Object.fromEntries(Object.entries(mapValues(values)).filter(([relay]) => relay in relayNewest))
      : {};
  return {
    version: VERSION,
    relayNewest,
    relayFullScanAt: mapValues(stored?.relayFullScanAt, (ms) => (ms <= deviceMs() ? ms : 0)),
    relayOldest: historyOf(stored?.relayOldest),
    relayExhaustedAt: historyOf(stored?.relayExhaustedAt),
  };
}

const mapFields = (valuesOf: (name: Exclude<keyof DmSyncCursor, 'version'>) => PerRelay): DmSyncCursor => ({
  version: VERSION,
  relayNewest: valuesOf('relayNewest'),
  relayFullScanAt: valuesOf('relayFullScanAt'),
  relayOldest: valuesOf('relayOldest'),
  relayExhaustedAt: valuesOf('relayExhaustedAt'),
});

const mapValues = (values: PerRelay | undefined, change = (value: number) => value): PerRelay =>
  Object.fromEntries(
    Object.entries(values ?? {}).flatMap(([relay, value]) =>
      Number.isFinite(value) && value > 0 ? [[relay, change(value)]] : [],
    ),
  );
