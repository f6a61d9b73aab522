// An idle page in a channel with many messages.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { nowMs } from '#src/core/clock.ts';
import { arrive, openChat } from './chat.ts';
import { writeMessage } from './write-message.ts';

const OLDER = 10_000;
const PER_SECOND = 50;
const SECONDS = 10;
const CALM_MS = 60_000;
/** The page loads older messages once in this time. */
const WATCHED_MS = 120_000;

/** The share of a processor that the page's main thread uses. */
export async function quietShare(): Promise<number> {
  const { network } = await openChat();
  const write = async (ms: number) => {
    const { wrap } = await writeMessage(network.info.mainChannelId as ChannelId, ms);
    return wrap;
  };
  const sinceMs = nowMs() - OLDER * 20_000;
  const older = [];
  for (let index = 0; index < OLDER; index++) older.push(await write(sinceMs + index * 20_000));
  for (const relay of network.relays) relay.add(...older);

  const page = await arrive('farid');
  const box = page.getByRole('textbox', { name: 'Message #Chat' });
  const typing = box.pressSequentially('While the others talk I write this, slowly. '.repeat(2), { delay: 100 });
  for (let message = 0; message < PER_SECOND * SECONDS; message++) {
    const wrap = await write(nowMs());
    for (const relay of network.relays) relay.add(wrap);
    await page.waitForTimeout(1_000 / PER_SECOND);
  }
  await typing;
  await page.waitForTimeout(CALM_MS);

  const session = await page.context().newCDPSession(page);
  // CPU time instead of elapsed time, because other programs may use the processor.
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  const busySecs = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN;
  };
  const before = await busySecs();
  await page.waitForTimeout(WATCHED_MS);
  return ((await busySecs()) - before) / (WATCHED_MS / 1_000);
}
