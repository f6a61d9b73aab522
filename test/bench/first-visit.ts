// Somebody signs in on a device that has never seen the community.
import { openChat, openDevice, signIn } from './chat.ts';

/** Whoever has asked for nothing and loaded nothing for so long waits for an answer. */
const QUIET_MS = 1_000;
/** First the program has to come up behind the login. */
const START_MS = 3_000;
/** Longer than this it waits for no login. */
const LONGEST_TURN_MS = 2_500;

type Relay = 'open' | 'guarded';

/**
 * How often relays have to answer, one time after the other, until the first messages stand there. What they say is held
 * back until the page has asked for everything that it can ask for without it, so the speed of the machine hardly counts.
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
      // Nobody has to ask for a challenge: it comes with the socket.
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
