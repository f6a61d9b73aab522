const waiting: (() => void)[] = [];
let port: MessagePort | undefined;

/** Runs `action` once the current task is over, also in a hidden tab, where browsers hold back timers for a second. */
export function nextTask(action: () => void): void {
  waiting.push(action);
  port ??= openPort();
  port.postMessage(null);
}

function openPort(): MessagePort {
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = () => waiting.shift()?.();
  return port2;
}
