import type { NostrEvent } from '#src/core/contracts/events.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import { eventIdMatches } from '#src/core/relay/signature-engine.ts';
import { verifyEvents } from '#src/core/relay/verify-events.ts';
import { openStreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { StreamError } from '#src/community/protocol/codec/stream-error.ts';
import type { OpenedRumorRow, StreamKey } from '#src/community/protocol/types.ts';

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
  const keys = new Map<string, StreamKey>(streamKeys.map((key) => [key.pk, key]));
  const junk: string[] = [];
  const opened = await mapInSlices(wraps, (wrap) => {
    const key = keys.get(wrap.pubkey);
    if (!key || !eventIdMatches(wrap)) return undefined;
    try {
      return { id: wrap.id, ...openStreamWrap(wrap, key) };
    } catch (error) {
      if (!(error instanceof StreamError && error.code === 'bad-wrap-signature')) junk.push(wrap.id);
      return undefined;
    }
  });
  const pending = opened.filter((wrap) => wrap !== undefined);
  const isGenuine = await verifyEvents(pending.map(({ seal }) => seal));
  const rows = await mapInSlices(pending, ({ id, finish }, index) => {
    try {
      if (isGenuine[index]) return finish();
    } catch {
      // Whoever has the stream's key can write what is no rumor.
    }
    junk.push(id);
    return undefined;
  });
  return { rows: rows.filter((row) => row !== undefined), junk };
}
