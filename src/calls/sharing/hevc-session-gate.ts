import type { HevcScreenShareStatus } from '#src/core/desktop/types.ts';

/** Tells status reports of the current screen share from late reports of earlier ones. */
export class HevcSessionGate {
  #current: string | undefined;
  readonly #retired = new Set<string>();

  /** Returns false for a session that is over, and for a second session while one is running. */
  bind(id: string | undefined): boolean {
    if (!id || this.#retired.has(id) || (this.#current && this.#current !== id)) return false;
    this.#current = id;
    return true;
  }

  retire(id: string | undefined): void {
    if (!id) return;
    this.#retired.add(id);
    if (this.#current === id) this.#current = undefined;
  }

  retireCurrent(): void {
    this.retire(this.#current);
  }

  accept({ sessionId, state, active }: HevcScreenShareStatus, hasSession: boolean): boolean {
    if (sessionId && this.#retired.has(sessionId)) return false;
    if (!this.#current && active && hasSession && (state === 'starting' || state === 'published')) this.bind(sessionId);
    if (sessionId && this.#current && sessionId !== this.#current) return false;
    if (state === 'error' || state === 'stopped') return sessionId !== undefined && sessionId === this.#current;
    return sessionId ? sessionId === this.#current : !hasSession;
  }
}
