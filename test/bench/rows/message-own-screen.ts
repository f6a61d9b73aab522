import { arrive, say } from '../chat.ts';

const page = await arrive('alice');
let count = 0;

export default {
  name: 'from Enter to the own screen',
  peer: 'one frame',
  atMost: 1.2,

  async ours(): Promise<number> {
    const { sentMs, shownMs } = await say(page, `own ${count++}`);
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
