// Whoever sends a message holds its delivery lock until that has ended one way or the other. So all tabs know that somebody
// is at it, and the next one goes on as soon as a tab is closed.
import type { Release } from '../contracts/release.ts';
import { deliveryLock } from '../names/locks.ts';
import { Listeners } from '../listeners.ts';
import { holdTabLock, ifTabLockIsFree, withTabLock } from './tab-locks.ts';

interface DeliveriesSetup {
  /** Most messages have arrived by then, and nobody needs to hear that they are on their way. */
  readonly graceMs: number;
  /** Resolves when other tabs can read what this one has noted of the message. */
  readonly stored: (id: string) => Promise<unknown>;
}

type Job = () => Promise<unknown>;

/** The lock of a message that this page has. */
interface Held {
  /** `over`: it is given back as soon as the others can read what became of the message. */
  use: 'looking' | 'sending' | 'over';
  readonly giveBack: () => void;
}

export class Deliveries {
  readonly #setup: DeliveriesSetup;
  readonly #held = new Map<string, Held>();
  /** Another tab sends them, or none does any more. What this page does then. */
  readonly #awaited = new Map<string, Job>();
  /** Being sent for less than the grace. */
  readonly #graces = new Map<string, ReturnType<typeof setTimeout>>();
  readonly #changes = new Listeners();

  constructor(setup: DeliveriesSetup) {
    this.#setup = setup;
  }

  /** Whether some tab is at the message. */
  has(id: string): boolean {
    const held = this.#held.get(id);
    return (held !== undefined && held.use !== 'over') || this.#awaited.has(id);
  }

  /** Whether this page is sending it. */
  isHere = (id: string): boolean => this.#held.get(id)?.use === 'sending';

  /** The same, and it takes longer than usual. */
  isSlow = (id: string): boolean => this.has(id) && !this.#graces.has(id);

  /** Hears when a message becomes slow, and when another tab has let it go. */
  subscribe = (listener: () => void): Release => this.#changes.subscribe(listener);

  /** This page sends the message from now on. */
  begin(id: string): void {
    const held = this.#held.get(id);
    if (held?.use === 'sending') return;
    if (held) held.use = 'sending';
    else holdTabLock(deliveryLock(id), this.#hold(id, 'sending'));
    this.#startGrace(id);
  }

  /** It has arrived, failed or been taken back. */
  end(id: string): void {
    const held = this.#held.get(id);
    if (held?.use !== 'sending') return;
    this.#endGrace(id);
    void this.#letGo(id, held);
  }

  /** For messages that another tab has taken back meanwhile. */
  endUnless(isOwed: (id: string) => boolean): void {
    for (const id of this.#held.keys()) if (!isOwed(id)) this.end(id);
  }

  /** Runs the job unless some tab is sending the message. */
  async ifFree(id: string, job: Job): Promise<void> {
    if (!this.#held.has(id) && !this.#awaited.has(id))
      await ifTabLockIsFree(deliveryLock(id), () => this.#run(id, job));
  }

  /** Runs the job as soon as no other tab is at it: the one that was may have been closed. */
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

  /** For an account that is being left. */
  reset(): void {
    this.#awaited.clear();
    for (const id of this.#graces.keys()) this.#endGrace(id);
    for (const [id, held] of this.#held) {
      this.#held.delete(id);
      held.giveBack();
    }
  }

  /** With the lock, which stays here for as long as the job has the message sent. */
  async #run(id: string, job: Job): Promise<void> {
    // The person may have sent it again from here.
    if (this.#held.has(id)) return;
    const over = this.#hold(id, 'looking');
    const held = this.#held.get(id)!;
    try {
      await job();
    } finally {
      if (held.use === 'looking') void this.#letGo(id, held);
    }
    await over;
  }

  #hold(id: string, use: Held['use']): Promise<void> {
    return new Promise((giveBack) => this.#held.set(id, { use, giveBack }));
  }

  async #letGo(id: string, held: Held): Promise<void> {
    held.use = 'over';
    this.#changes.notify();
    await this.#setup.stored(id).catch(() => {}); // Without a database there are no others.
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
