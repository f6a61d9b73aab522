import { openBareWay } from '../bare-way.ts';
import { arrive, nextSentence, say } from '../chat.ts';

const [writer, reader, bareWay] = await Promise.all([arrive('ines'), arrive('tomas'), openBareWay()]);

export default {
  name: 'from Enter to the screen of another member',
  peer: 'the same bytes over the same relay to a page that draws one line',
  atMost: 1.5,

  async ours(): Promise<number> {
    const text = nextSentence();
    const arrival = reader.evaluate(
      (words) =>
        new Promise<number>((resolve) => {
          const watcher = new MutationObserver(() => {
            if (![...document.querySelectorAll('article')].at(-1)?.textContent.includes(words)) return;
            watcher.disconnect();
            resolve(performance.timeOrigin + performance.now());
          });
          watcher.observe(document.body, { childList: true, subtree: true });
        }),
      text,
    );
    const { sentMs } = await say(writer, text);
    return (await arrival) - sentMs;
  },

  theirs: bareWay,
};
