// The part of the service worker that builds notifications. It is large, and pages load through the worker, so it is a
// separate file that src/sw.worker.ts loads at the first push.
import { takePush } from './take-push.ts';

export interface Notifier {
  readonly takePush: typeof takePush;
}

(self as unknown as { notifier?: Notifier }).notifier = { takePush };
