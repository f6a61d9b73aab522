// A user signs in on a device that has never opened the community.
import { openChat, openDevice, signIn } from './chat.ts';

/** A page that has sent and loaded nothing for this time is waiting for answers. */
const QUIET_MS = 1_000;
/** Added to the first wait, while the app starts after signing in. */
const START_MS = 3_000;
/** The longest time for which answers are held back, because the app stops waiting for a login then. */
const LONGEST_TURN_MS = 2_500;

type Relay = 'open' | 'guarded';

/**
 * How many round trips to the relays it takes until the first messages are shown. All answers are held back until the
 * page has sent every request that doesn't depend on them, so the machine's speed hardly matters.
 */
export async function answersInARow(name: string, relays: readonly Relay[]): Promise<number> {
  const [open, guarded] = (await openChat()).network.relays;
  const urls = relays.map((relay) => ({ open, guarded })[relay].url);
  const page = await openDevice();
  let busyMs = 0;
  const noteBusy = () => {
    busyMs = performance.now();
  };
  const held: (() => void)[] = [];
  await page.routeWebSocket(/./, (socket) => {
    if (!urls.some((url) => socket.url().startsWith(url))) return void socket.close();
    const relay = socket.connectToServer();
    socket.onMessage((frame) => {
      noteBusy();
      relay.send(frame);
    });
    relay.onMessage((frame) => {
      // Relays send the challenge without being asked.
      if (String(frame).startsWith('["AUTH"')) socket.send(frame);
      else held.push(() => socket.send(frame));
    });
    return undefined;
  });
  page.on('requestfinished', noteBusy);
  await signIn(page, name);

  const isShown = () =>
    page.evaluate(
      () =>
        new Promise<boolean>((resolve) =>
          requestIdleCallback(() => resolve(performance.getEntriesByName('messages').length > 0)),
        ),
    );
  let answers = 0;
  for (let turnMs = performance.now() + START_MS; !(await isShown());) {
    const nowMs = performance.now();
    if (held.length === 0 || (nowMs - Math.max(busyMs, turnMs) < QUIET_MS && nowMs - turnMs < LONGEST_TURN_MS)) {
      await page.waitForTimeout(50);
      continue;
    }
    answers++;
    turnMs = nowMs;
    for (const answer of held.splice(0)) answer();
  }
  await page.context().close();
  return answers;
}
