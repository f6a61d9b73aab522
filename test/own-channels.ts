// Node delivers these messages to all threads of a process. Each test file runs in its own thread and must act as a
// separate device, so the thread's id is added to channel names.
import { threadId } from 'node:worker_threads';

const { BroadcastChannel } = globalThis;

globalThis.BroadcastChannel = class extends BroadcastChannel {
  constructor(name: string) {
    super(`${threadId} ${name}`);
  }
};
