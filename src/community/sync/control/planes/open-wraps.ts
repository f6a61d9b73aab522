import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { OpenedRumorRow, StreamKey } from '#src/community/protocol/types.ts';
import { openTogether } from '../../opening/open-together.ts';
import { isRefusal } from '../../opening/opened-wraps.ts';

interface OpenedWraps {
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
export async function sortWraps(wraps: readonly NostrEvent[], streamKeys: readonly StreamKey[]): Promise<OpenedWraps> {
  const keys = new Map(streamKeys.map((key) => [key.pk, key]));
  const verdicts = await openTogether(wraps, { planeKeys: [...keys.values()] });
  const rows: OpenedRumorRow[] = [];
  const junk: string[] = [];
  for (const [at, verdict] of verdicts.entries()) {
    if (verdict && !isRefusal(verdict)) rows.push(verdict);
    else if (verdict?.reason === 'refused') junk.push(wraps[at]!.id);
  }
  return { rows, junk };
}
