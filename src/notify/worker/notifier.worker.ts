// The part of the service worker that words notifications. It has much to bring along, and pages open through the worker,
// so it is a file of its own, which src/sw.worker.ts loads when a push comes.
import { takePush } from './take-push.ts';

export interface Notifier {
  readonly takePush: typeof takePush;
}

(self as unknown as { notifier?: Notifier }).notifier = { takePush };
