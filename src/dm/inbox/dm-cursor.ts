// How far each relay has been read for an account's private messages: forwards by the inbox scan, backwards by the
// history walk. It is stored on the device.
import { deviceMs, nowSeconds } from '#src/core/clock.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { dmCursorName } from '#src/core/names/kv-prefixes.ts';
import { BeforeReading } from '#src/core/relay/before-reading.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';

type PerRelay = Readonly<Record<string, number>>;

export interface DmSyncCursor {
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

export async function readDmCursor(pubkey: Pubkey): Promise<DmSyncCursor> {
  const stored = await readFolded<DmSyncCursor & { readonly version?: number }>(dmCursorName(pubkey));
  // Anyone can date a wrap years ahead, and nothing would be requested until then.
  const relayNewest = mapValues(stored?.relayNewest, (secs) => Math.min(secs, nowSeconds()));
  // Without a newest date the next scan starts from the newest wraps, which would leave a gap above the history.
  const historyOf = (values: PerRelay | undefined): PerRelay =>
    stored?.version === VERSION
      ? Object.fromEntries(Object.entries(mapValues(values)).filter(([relay]) => relay in relayNewest))
      : {};
  return {
    relayNewest,
    relayFullScanAt: mapValues(stored?.relayFullScanAt, (ms) => (ms <= deviceMs() ? ms : 0)),
    relayOldest: historyOf(stored?.relayOldest),
    relayExhaustedAt: historyOf(stored?.relayExhaustedAt),
  };
}

const beforeReading = new BeforeReading<DmSyncCursor>('private messages', (pubkey, before, relay) =>
  runSerialByKey(`dm-cursor:${pubkey}`, async () => {
    const stored = await readDmCursor(pubkey as Pubkey);
    const restored = (name: keyof DmSyncCursor) => {
      const { [relay]: _, ...others } = stored[name] ?? {};
      const value = before[name]?.[relay];
      return value === undefined ? others : { ...others, [relay]: value };
    };
    await writeFolded(dmCursorName(pubkey), {
      version: VERSION,
      relayNewest: restored('relayNewest'),
      relayFullScanAt: restored('relayFullScanAt'),
      relayOldest: restored('relayOldest'),
      relayExhaustedAt: restored('relayExhaustedAt'),
    });
  }),
);

/**
 * Merges new progress. Relays that the account no longer uses are dropped, because they may have more when they are
 * added again.
 */
export const mergeDmCursor = (pubkey: Pubkey, update: DmSyncCursor, relays: readonly RelayUrl[]): Promise<void> =>
  runSerialByKey(`dm-cursor:${pubkey}`, async () => {
    const stored = await readDmCursor(pubkey);
    for (const relay of relays) beforeReading.note(relay, pubkey, stored);
    const merge = (name: keyof DmSyncCursor, choose: (a: number, b: number) => number) => {
      const [before, read] = [stored[name] ?? {}, update[name] ?? {}];
      const values = relays.flatMap((relay) => {
        const known = [before[relay], read[relay]].filter((value) => value !== undefined);
        return known.length > 0 ? [[relay, known.reduce((a, b) => choose(a, b))] as const] : [];
      });
      return Object.fromEntries(values);
    };
    await writeFolded(dmCursorName(pubkey), {
      version: VERSION,
      relayNewest: merge('relayNewest', Math.max),
      relayFullScanAt: merge('relayFullScanAt', Math.max),
      relayOldest: merge('relayOldest', Math.min),
      relayExhaustedAt: merge('relayExhaustedAt', Math.max),
    });
  });

const mapValues = (values: PerRelay | undefined, change = (value: number) => value): PerRelay =>
  Object.fromEntries(
    Object.entries(values ?? {}).flatMap(([relay, value]) =>
      Number.isFinite(value) && value > 0 ? [[relay, change(value)]] : [],
    ),
  );
