import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { OpenedRumorRow, StreamKey } from '#src/community/protocol/types.ts';
import { openTogether } from '../../opening/open-together.ts';
import { isRefusal } from '../../opening/opened-wraps.ts';

interface OpenedWraps {
  readonly rows: OpenedRumorRow[];
  /** Will never open. A copy with a false id or signature is not among them: another relay may have the real one. */
  readonly junk: string[];
}

/** What is no message of these streams is left out. */
export const openWraps = async (
  wraps: readonly NostrEvent[],
  streamKeys: readonly StreamKey[],
): Promise<OpenedRumorRow[]> => (await sortWraps(wraps, streamKeys)).rows;

/** The page can draw and react meanwhile. */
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
