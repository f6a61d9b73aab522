import { arrive, nextSentence, say } from '../chat.ts';

const page = await arrive('alice');

export default {
  name: 'from Enter to the own screen',
  peer: 'one frame',
  atMost: 1.2,

  async ours(): Promise<number> {
    const { sentMs, shownMs } = await say(page, nextSentence());
    return shownMs - sentMs;
  },

  theirs: () =>
    page.evaluate(async () => {
      const frame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
      await frame();
      const startMs = performance.now();
      await frame();
      return performance.now() - startMs;
    }),
};
