import { SEND_INTERVAL_MS } from './webxdc-api.ts';

const MAX_WAITING = 10;

/** Each update is sent in the person's name, so there is at most one a second, whatever an app wants. */
export function createPacedUpdates() {
  const waiting: (() => void)[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  const next = () => {
    const send = waiting.shift();
    timer = send && setTimeout(next, SEND_INTERVAL_MS);
    send?.();
  };
  return {
    /** Fails when `send` does, and when too many wait already. */
    add(send: () => void): Promise<void> {
      if (waiting.length >= MAX_WAITING) return Promise.reject(new Error('Only one update a second can be sent'));
      return new Promise((resolve, reject) => {
        waiting.push(() => {
          try {
            resolve(send());
          } catch (error) {
            reject(error as Error);
          }
        });
        if (!timer) next();
      });
    },
    /** The last moves of a game still count when its panel is closed. */
    end(): void {
      clearTimeout(timer);
      timer = undefined;
      for (const send of waiting.splice(0)) send();
    },
  };
}
