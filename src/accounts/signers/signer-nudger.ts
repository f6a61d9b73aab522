// A signature may need approval on another device and may never come. So every request gets a time-out, and the user is
// told what the app is waiting for.
import { steadyMs } from '#src/core/clock.ts';
import { lazyModule } from '#src/core/waves.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { SignerSilentError } from './signer-silence.ts';
import type { SignerToast } from './signer-toast.tsx';
import type { SignerNudgeOptions } from './signer-with-nudge.ts';

const loadNotices = lazyModule('page', () => import('./signer-toast.tsx'));
type Notices = Awaited<ReturnType<typeof loadNotices>>;

interface Operation {
  readonly kind?: number;
  readonly cancel: () => void;
}

const MESSAGES = messageDescriptorMap({
  cancelled: { id: 'signerWithNudge.cancelled', defaultMessage: 'Signing cancelled by user' },
  timedOut: { id: 'signerWithNudge.timedOut', defaultMessage: 'Signer timed out' },
});

const HARD_TIMEOUT_MS = 65_000;
const NUDGE_AFTER_MS = 4_000;
const NUDGE_SPACING_MS = 8_000;

/** All requests of one signer share one notice. */
export class SignerNudger {
  readonly #options: SignerNudgeOptions;
  readonly #hardTimeoutMs: number;
  /** Oldest first. */
  readonly #operations = new Set<Operation>();
  #timer: ReturnType<typeof setTimeout> | undefined;
  #toast: SignerToast | undefined;
  #shownMs = -Infinity;

  constructor(options: SignerNudgeOptions) {
    this.#options = options;
    this.#hardTimeoutMs = options.hardTimeoutMs ?? HARD_TIMEOUT_MS;
  }

  /** After a time-out or a cancellation, the signer's answer is ignored, and the request's signal is aborted. */
  run<Result>(request: (signal: AbortSignal) => Promise<Result>, kind?: number): Promise<Result> {
    return new Promise((resolve, reject) => {
      const waiting = new AbortController();
      const operation: Operation = {
        kind,
        cancel: () => fail(new DOMException(translate(MESSAGES.cancelled), 'AbortError')),
      };
      const end = (succeeded: boolean) => {
        clearTimeout(timeout);
        this.#end(operation, succeeded);
      };
      const fail = (error: unknown) => {
        end(false);
        reject(error as Error);
        waiting.abort(error);
      };
      const timeout = setTimeout(() => fail(new SignerSilentError(translate(MESSAGES.timedOut))), this.#hardTimeoutMs);
      this.#begin(operation);
      request(waiting.signal).then((result) => {
        end(true);
        resolve(result);
      }, fail);
    });
  }

  #begin(operation: Operation): void {
    this.#operations.add(operation);
    if (this.#timer === undefined && !this.#toast) this.#nudgeIn(NUDGE_AFTER_MS);
  }

  #end(operation: Operation, succeeded: boolean): void {
    if (!this.#operations.delete(operation)) return;
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (succeeded) this.#toast?.confirm();
    else this.#toast?.dismiss();
    this.#toast = undefined;
    if (this.#operations.size > 0) this.#nudgeIn(NUDGE_AFTER_MS);
  }

  #nudgeIn(ms: number): void {
    const nudge = async () => {
      const notices = await loadNotices().catch(() => undefined);
      if (this.#timer !== timer) return; // Everything was answered meanwhile.
      this.#timer = undefined;
      if (notices) this.#nudge(notices);
    };
    const timer = setTimeout(() => void nudge(), ms);
    this.#timer = timer;
  }

  #nudge({ showSignerToast }: Notices): void {
    const [oldest] = this.#operations;
    if (!oldest) return;
    const restMs = this.#shownMs + NUDGE_SPACING_MS - steadyMs();
    if (restMs > 0) {
      this.#nudgeIn(restMs);
      return;
    }
    this.#shownMs = steadyMs();
    const { isConnected, remote = false, signerRelays } = this.#options;
    const shown: SignerToast = showSignerToast({
      kind: oldest.kind,
      remote,
      reachable: isConnected?.() ?? true,
      signerRelays,
      durationMs: this.#hardTimeoutMs,
      onCancel: () => {
        for (const { cancel } of this.#operations) cancel();
      },
      // The next request shows it again.
      onGone: () => {
        if (this.#toast === shown) this.#toast = undefined;
      },
    });
    this.#toast = shown;
  }
}
