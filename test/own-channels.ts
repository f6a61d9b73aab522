// Node carries these messages to all threads of a process. Each test file runs in a thread of its own, and is a device by
// itself.
import { threadId } from 'node:worker_threads';

const { BroadcastChannel } = globalThis;

globalThis.BroadcastChannel = class extends BroadcastChannel {
  constructor(name: string) {
    super(`${threadId} ${name}`);
  }
};
