import type { TimerRequest } from './background-timers.ts';

declare const self: DedicatedWorkerGlobalScope;

const timers = new Map<number, number>();

self.onmessage = ({ data: request }: MessageEvent<TimerRequest>) => {
  const { id } = request;
  if (request.op === 'clear') {
    // `clearTimeout` ends intervals too.
    clearTimeout(timers.get(id));
    timers.delete(id);
    return;
  }
  const { ms, repeat } = request;
  const fire = () => {
    if (!repeat) timers.delete(id);
    self.postMessage(id);
  };
  timers.set(id, repeat ? setInterval(fire, ms) : setTimeout(fire, ms));
};
