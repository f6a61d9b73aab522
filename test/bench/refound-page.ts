// The page of a user who refounds a large community repeatedly.
import type { FixtureMember } from '#src/community/sync/channel.fixture.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import type { JoinMaterial } from '#src/community/sync/list/types.ts';
import { KeyDevice } from '#src/community/sync/rekey/key-device.fixture.ts';

/**
 * Gives the page two global functions that the benchmark calls from outside. `openFounder` turns
 * the material back into a community and keeps a device for it in a module variable; `refound`
 * uses that device, so it has to come second, and may then be repeated while timing itself.
 */
export interface RefoundPage {
  openFounder(material: JoinMaterial, pubkey: string, secretKey: readonly number[]): Promise<void>;
  /** Both in milliseconds. `longestTaskMs` is the longest time in which the page could not react. */
  refound(): Promise<{ readonly tookMs: number; readonly longestTaskMs: number }>;
}

let device: KeyDevice;

Object.assign(globalThis, {
  async openFounder(material, pubkey, secretKey) {
    const community = communityFromEntry({ community_id: material.community_id, current: material, added_at: 1 })!;
    device = new KeyDevice({ pubkey, sk: new Uint8Array(secretKey) } as FixtureMember, community);
    // Awaited here, so that this work is over before a refounding is timed.
    await device.state();
  },
  async refound() {
    let longestTaskMs = 0;
    // Browsers report tasks of more than 50 ms as long tasks, so a result of 0 means that no
    // longer one was reported.
    const observer = new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) longestTaskMs = Math.max(longestTaskMs, duration);
    });
    observer.observe({ type: 'longtask' });
    const start = performance.now();
    let recipients = 0;
    await device.refound({
      onProgress: (progress) => {
        if (progress.step === 'encrypting') recipients = progress.total;
      },
    });
    observer.disconnect();
    // A refounding for fewer than 1,000 recipients would look fast because it did less work, so it
    // fails instead of giving a time.
    if (recipients < 1_000) throw new Error(`only ${recipients} members got the new keys`);
    return { tookMs: performance.now() - start, longestTaskMs };
  },
} satisfies RefoundPage);
