import type { Pubkey } from '#src/core/contracts/ids.ts';
import { parseAuthorityTag } from '../authority.ts';
import { singleTagValue } from '../blobs/single-tag.ts';
import { GUESTBOOK_TIMEOUT_KIND } from '../kinds.ts';
import type { EditionAuthority, PlainRumor } from '../types.ts';
import { admittedRumors, isNewer, targetOf } from './admitted-rumors.ts';
import type { AdmissionContext, MemberTimeout } from './types.ts';

/** 28 days. */
export const MAX_TIMEOUT_SECONDS = 2_419_200;
const UINT64_END = 1n << 64n;

export interface TimeoutContext extends AdmissionContext {
  readonly ownerHex: Pubkey;
  mayTimeout(author: Pubkey, target: Pubkey, authority: EditionAuthority | undefined): boolean;
}

/** The latest time-out of each member, even if it has expired. */
export function foldTimeouts(rumors: readonly PlainRumor[], context: TimeoutContext): Map<Pubkey, MemberTimeout> {
  const timeouts = new Map<Pubkey, MemberTimeout>();
  for (const rumor of admittedRumors(rumors, [GUESTBOOK_TIMEOUT_KIND], context)) {
    const { author, ms, rumorId, tags } = rumor;
    const target = targetOf(rumor);
    const until = singleTagValue(tags, 'until');
    if (!target || target === context.ownerHex || typeof until !== 'string') continue;
    if (!/^\d+$/.test(until) || BigInt(until) >= UINT64_END) continue;
    if (!context.mayTimeout(author, target, parseAuthorityTag(tags))) continue;
    const fromSecs = Math.floor(ms / 1000);
    const timeout = {
      by: author,
      fromSecs,
      until: Math.min(Number(until), fromSecs + MAX_TIMEOUT_SECONDS),
      ms,
      rumorId,
    };
    if (isNewer(timeout, timeouts.get(target))) timeouts.set(target, timeout);
  }
  return timeouts;
}

export const isTimeoutActive = ({ until }: Pick<MemberTimeout, 'until'>, nowMs: number): boolean =>
  until * 1000 > nowMs;

/** Whether a message written at `ms` falls into a time-out that is still running. */
export const isWithinActiveTimeout = (
  timeout: Pick<MemberTimeout, 'fromSecs' | 'until'> | undefined,
  ms: number,
  nowMs: number,
): boolean =>
  timeout !== undefined &&
  isTimeoutActive(timeout, nowMs) &&
  ms >= timeout.fromSecs * 1000 &&
  ms < timeout.until * 1000;
