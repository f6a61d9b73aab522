// The sender of a message holds its delivery lock until the message is delivered or has failed. So all tabs know that
// it is being sent, and if that tab is closed, another one takes over.
import type { Release } from '../contracts/release.ts';
import { deliveryLock } from '../names/locks.ts';
import { Listeners } from '../listeners.ts';
import { holdTabLock, ifTabLockIsFree, withTabLock } from './tab-locks.ts';

interface DeliveriesSetup {
  /** Most messages are delivered within this time. Only slower ones are shown as being sent. */
  readonly graceMs: number;
  /** Resolves when other tabs can read what this one has recorded about the message. */
  readonly stored: (id: string) => Promise<unknown>;
}

type Job = () => Promise<unknown>;

/** A message lock that this page holds. */
interface Held {
  /** `over`: the lock is released as soon as other tabs can read the outcome. */
  use: 'looking' | 'sending' | 'over';
  readonly giveBack: () => void;
}

export class Deliveries {
  readonly #setup: DeliveriesSetup;
  readonly #held = new Map<string, Held>();
  /**
   * Messages whose lock this page is waiting for, because another tab sends them, and what to do once it has the lock.
   */
  readonly #awaited = new Map<string, Job>();
  /** Messages that have been underway for less than `graceMs`. */
  readonly #graces = new Map<string, ReturnType<typeof setTimeout>>();
  readonly #changes = new Listeners();

  constructor(setup: DeliveriesSetup) {
    this.#setup = setup;
  }

  /** Whether any tab is sending the message. */
  has(id: string): boolean {
    const held = this.#held.get(id);
    return (held !== undefined && held.use !== 'over') || this.#awaited.has(id);
  }

  /** Whether this page is sending it. */
  isHere = (id: string): boolean => this.#held.get(id)?.use === 'sending';

  /** Whether any tab is sending the message and it takes longer than usual. */
  isSlow = (id: string): boolean => this.has(id) && !this.#graces.has(id);

  /** Notifies when a message becomes slow, and when sending it has ended. */
  subscribe = (listener: () => void): Release => this.#changes.subscribe(listener);

  /** Call it when this page starts sending the message. */
  begin(id: string): void {
    const held = this.#held.get(id);
    if (held?.use === 'sending') return;
    if (held) held.use = 'sending';
    else holdTabLock(deliveryLock(id), this.#hold(id, 'sending'));
    this.#startGrace(id);
  }

  /** Call it when the message was delivered, has failed or was taken back. */
  end(id: string): void {
    const held = this.#held.get(id);
    if (held?.use !== 'sending') return;
    this.#endGrace(id);
    void this.#letGo(id, held);
  }

  /** Ends the sending of messages that another tab has taken back. */
  endUnless(isOwed: (id: string) => boolean): void {
    for (const id of this.#held.keys()) if (!isOwed(id)) this.end(id);
  }

  /** Runs the job unless a tab is sending the message. */
  async ifFree(id: string, job: Job): Promise<void> {
    if (!this.#held.has(id) && !this.#awaited.has(id))
      await ifTabLockIsFree(deliveryLock(id), () => this.#run(id, job));
  }

  /** Runs the job as soon as no other tab is sending the message: the one that did may have been closed. */
  async whenFree(id: string, job: Job): Promise<void> {
    if (this.#held.has(id)) return;
    const isWaiting = this.#awaited.has(id);
    this.#awaited.set(id, job);
    if (isWaiting) return;
    this.#startGrace(id);
    await withTabLock(deliveryLock(id), async () => {
      const latest = this.#awaited.get(id);
      this.#awaited.delete(id);
      if (latest) await this.#run(id, latest);
    });
  }

  /** Call it when the account logs out or is switched. */
  reset(): void {
    this.#awaited.clear();
    for (const id of this.#graces.keys()) this.#endGrace(id);
    for (const [id, held] of this.#held) {
      this.#held.delete(id);
      held.giveBack();
    }
  }

  /**
   * Runs the job while holding the lock. If the job starts sending the message, the lock is held until that has ended.
   */
  async #run(id: string, job: Job): Promise<void> {
    // The user may have sent it again from this page.
    if (this.#held.has(id)) return;
    const released = this.#hold(id, 'looking');
    const held = this.#held.get(id)!;
    try {
      await job();
    } finally {
      if (held.use === 'looking') void this.#letGo(id, held);
    }
    await released;
  }

  #hold(id: string, use: Held['use']): Promise<void> {
    return new Promise((giveBack) => this.#held.set(id, { use, giveBack }));
  }

  async #letGo(id: string, held: Held): Promise<void> {
    held.use = 'over';
    this.#changes.notify();
    await this.#setup.stored(id).catch(() => {}); // Without a database, other tabs have nothing to read.
    if (held.use !== 'over' || this.#held.get(id) !== held) return;
    this.#held.delete(id);
    held.giveBack();
  }

  #startGrace(id: string): void {
    const end = () => {
      this.#graces.delete(id);
      this.#changes.notify();
    };
    clearTimeout(this.#graces.get(id));
    this.#graces.set(id, setTimeout(end, this.#setup.graceMs));
  }

  #endGrace(id: string): void {
    clearTimeout(this.#graces.get(id));
    this.#graces.delete(id);
  }
}
