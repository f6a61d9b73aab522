const waiting: (() => void)[] = [];
let port: MessagePort | undefined;

/** Runs `action` after the current task, also in a hidden tab, where browsers delay timers by up to a second. */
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
