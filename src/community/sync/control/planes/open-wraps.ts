import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { OpenedRumorRow, StreamKey } from '#src/community/protocol/types.ts';
import { openTogether } from '../../opening/open-together.ts';
import { isRefusal, type Verdict } from '../../opening/opened-wraps.ts';

export interface OpenedWraps {
  readonly rows: OpenedRumorRow[];
  /**
   * Wraps that can never be decrypted. Excludes copies with a wrong id or signature, because another relay may have the
   * real one.
   */
  readonly junk: string[];
}

/** Leaves out wraps that aren't messages of these streams. */
export const openWraps = async (
  wraps: readonly NostrEvent[],
  streamKeys: readonly StreamKey[],
): Promise<OpenedRumorRow[]> => (await sortWraps(wraps, streamKeys)).rows;

/** Works in slices, so that the page stays responsive. */
export const sortWraps = async (wraps: readonly NostrEvent[], streamKeys: readonly StreamKey[]): Promise<OpenedWraps> =>
  sortVerdicts(wraps, await openAll(wraps, streamKeys));

export function openAll(
  wraps: readonly NostrEvent[],
  streamKeys: readonly StreamKey[],
): Promise<(Verdict | undefined)[]> {
  const keys = new Map(streamKeys.map((key) => [key.pk, key]));
  return openTogether(wraps, { planeKeys: [...keys.values()] });
}

export function sortVerdicts(wraps: readonly NostrEvent[], verdicts: readonly (Verdict | undefined)[]): OpenedWraps {
  const rows: OpenedRumorRow[] = [];
  const junk: string[] = [];
  for (const [at, verdict] of verdicts.entries()) {
    if (verdict && !isRefusal(verdict)) rows.push(verdict);
    else if (verdict?.reason === 'refused') junk.push(wraps[at]!.id);
  }
  return { rows, junk };
}
