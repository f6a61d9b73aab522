// Timers that keep their pace in a background tab, where browsers throttle the page's own timers.

export type TimerRequest =
  | { readonly op: 'set'; readonly id: number; readonly ms: number; readonly repeat: boolean }
  | { readonly op: 'clear'; readonly id: number };

export interface BackgroundTimers {
  /** Returns a negative id, which can't collide with the positive ids of the browser's own timers. */
  readonly set: (action: () => void, ms: number, repeat: boolean) => number;
  readonly clear: (id: number) => void;
}

/** A timer with no delay: the worker's answer to it shows that the worker is running. */
const FIRST_ID = 0;

/** The worker runs until the page closes. */
export function startBackgroundTimers(): Promise<BackgroundTimers> {
  return new Promise((resolve, reject) => {
    const actions = new Map<number, { readonly action: () => void; readonly repeat: boolean }>();
    let lastId = FIRST_ID;
    const worker = new Worker(new URL('./background-timers.worker.ts', import.meta.url), {
      type: 'module',
      name: 'timers',
    });
    const ask = (request: TimerRequest) => worker.postMessage(request);
    const timers: BackgroundTimers = {
      set(action, ms, repeat) {
        const id = --lastId;
        actions.set(id, { action, repeat });
        ask({ op: 'set', id, ms, repeat });
        return id;
      },
      clear(id) {
        if (actions.delete(id)) ask({ op: 'clear', id });
      },
    };
    worker.onerror = (event) => reject(new Error(event.message));
    worker.onmessage = ({ data: id }: MessageEvent<number>) => {
      if (id === FIRST_ID) return resolve(timers);
      const timer = actions.get(id);
      if (!timer?.repeat) actions.delete(id);
      timer?.action();
    };
    ask({ op: 'set', id: FIRST_ID, ms: 0, repeat: false });
  });
}
