import { sleep } from '#src/core/clock.ts';
import { isRecord } from '#src/core/shapes.ts';
import type { OpenPage } from './types.ts';

/** The page may take up to four seconds to answer. */
const OPEN_PATIENCE_MS = 4_500;
const CLAIM_PATIENCE_MS = 800;

/** Outcomes of events that the page has handled or is handling. */
const SETTLED: readonly unknown[] = ['presented', 'presenting', 'suppressed'];

/** Passes an event to a page in use. Resolves to whether the page handles it. */
export async function isTakenByPage(page: OpenPage, event: { readonly id: string }): Promise<boolean> {
  const answer = await askPage(page, { type: 'sarvik-push-open', eventId: event.id, event }, OPEN_PATIENCE_MS);
  return SETTLED.includes(answer?.outcome);
}

/**
 * Tells all pages that the worker is about to notify. Resolves to false if one of them has already handled the event.
 */
export async function claimFrom(pages: readonly OpenPage[], eventId: string, roomKey: string): Promise<boolean> {
  const claim = { type: 'sarvik-push-worker-claim', eventId, roomKey };
  const answers = await Promise.all(pages.map((page) => askPage(page, claim, CLAIM_PATIENCE_MS)));
  return !answers.some((answer) => SETTLED.includes(answer?.outcome));
}

/** Resolves to undefined if the page doesn't answer, because it is closing or nobody is logged in. */
export async function askPage(
  page: OpenPage,
  request: object,
  patienceMs: number,
): Promise<Readonly<Record<string, unknown>> | undefined> {
  const { port1, port2 } = new MessageChannel();
  const answer = new Promise<Readonly<Record<string, unknown>> | undefined>((resolve) => {
    port1.onmessage = ({ data }: MessageEvent<unknown>) => resolve(isRecord(data) ? data : undefined);
  });
  page.postMessage(request, [port2]);
  try {
    return await Promise.race([answer, sleep(patienceMs).then(() => undefined)]);
  } finally {
    port1.close();
  }
}
