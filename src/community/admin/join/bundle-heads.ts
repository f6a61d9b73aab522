// The newest event of each invite link that this device has seen. A relay may still return an older one, from before
// the link was revoked or the community got new keys.
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { bundleHeadKey } from '#src/core/names/kv-prefixes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { openInviteBundle } from '#src/community/protocol/invites/bundle-events.ts';
import type { InviteBundle, ParsedInviteLink } from '#src/community/protocol/invites/types.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';

const heads = new Map<Hex64, NostrEvent>();

export async function readBundleHead(linkSigner: Hex64): Promise<NostrEvent | undefined> {
  const known = heads.get(linkSigner);
  if (known) return known;
  const stored = await getLocalDb()
    .kv.get(bundleHeadKey(linkSigner))
    .catch(() => undefined);
  if (typeof stored !== 'object' || stored === null) return undefined;
  remember(linkSigner, stored as NostrEvent);
  return stored as NostrEvent;
}

/** If storing fails, the event is still remembered until the page closes. */
export function writeBundleHead(linkSigner: Hex64, event: NostrEvent): void {
  remember(linkSigner, event);
  getLocalDb()
    .kv.set(bundleHeadKey(linkSigner), event)
    .catch(() => {});
}

/**
 * The timestamp for the link's next event, in seconds. It must be later than the last one: relays keep the latest
 * event, and either of two with the same timestamp.
 */
export async function nextBundleSecs(linkSigner: Hex64): Promise<number> {
  const head = await readBundleHead(linkSigner);
  return Math.max(nowSeconds(), (head?.created_at ?? nowSeconds()) + 1);
}

/** The bundle that the link led to when it was last opened on this device; `null` if unknown or no longer valid. */
export async function cachedInviteBundle({ linkSigner, token }: ParsedInviteLink): Promise<InviteBundle | null> {
  const head = await readBundleHead(linkSigner);
  try {
    return head ? openInviteBundle(head, linkSigner, token, nowMs()) : null;
  } catch {
    return null;
  }
}

function remember(linkSigner: Hex64, event: NostrEvent): void {
  registerExitReset('invite bundles', () => heads.clear());
  heads.set(linkSigner, event);
}
