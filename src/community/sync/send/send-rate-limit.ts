// Limits how fast this device sends messages to a community: a burst of five, then one every few seconds. Exceeding
// that causes a lockout, which gets longer each time.
import { deviceMs, steadyMs } from '#src/core/clock.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { readLocalObject, writeLocal } from '#src/core/local-storage.ts';
import { SEND_LIMIT_KEY } from '#src/core/names/storage-keys.ts';
import { HOUR, MINUTE } from '#src/core/time-format.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { currentLocale, translate } from '#src/i18n/translate.ts';

/** All times are `steadyMs`. Stored ones are device time. */
interface SendRateBucket {
  tokens: number;
  refilledAt: number;
  /** Number of recent lockouts. */
  tier: number;
  /** Only valid while `tier` is above 0. */
  lockedUntil: number;
}

/** `when`: for example "in 15 seconds". */
const TOO_QUICK = messageDescriptor({
  id: 'useChannel.tooQuick',
  defaultMessage: "You're sending messages too quickly. Try again {when}.",
});

const MAX_TOKENS = 5;
const REFILL_MS = 3_000;
const SEND_LOCKOUTS_MS = [15_000, 60_000, 300_000, 900_000, 3_600_000];
const LONGEST_LOCKOUT_MS = 3_600_000;
const MAX_TIER = SEND_LOCKOUTS_MS.length;
const TIER_DECAY_MS = 600_000;

export class SendRateLimitError extends Error {
  override readonly name = 'SendRateLimitError';
  readonly retryAfterMs: number;

  constructor(retryAfterMs: number) {
    super(translate(TOO_QUICK, { when: inWords(retryAfterMs) }));
    this.retryAfterMs = retryAfterMs;
  }
}

const buckets = new Map<string, SendRateBucket>();
/** Whether the lockouts shared by all tabs have been loaded. */
let isLoaded = false;

/** Takes one token. Returns 0 on success, otherwise the milliseconds to wait. */
export function consumeSendToken(communityIdHex: CommunityId, nowMs = steadyMs()): number {
  const bucket = bucketOf(communityIdHex, nowMs);
  const waitMs = waitFor(bucket, nowMs);
  if (waitMs === 0) bucket.tokens--;
  return waitMs;
}

/** Why sending isn't possible at the moment; `null` if it is. */
export function sendRateLimitNotice(communityIdHex: CommunityId, nowMs = steadyMs()): string | null {
  const waitMs = waitFor(bucketOf(communityIdHex, nowMs), nowMs);
  return waitMs > 0 ? new SendRateLimitError(waitMs).message : null;
}

export function resetSendRateLimits(): void {
  buckets.clear();
  isLoaded = false;
}

function bucketOf(communityIdHex: CommunityId, nowMs: number): SendRateBucket {
  loadLockouts(nowMs);
  let bucket = buckets.get(communityIdHex);
  if (!bucket) {
    bucket = { tokens: MAX_TOKENS, refilledAt: nowMs, tier: 0, lockedUntil: -Infinity };
    buckets.set(communityIdHex, bucket);
  }
  bucket.tokens = Math.min(MAX_TOKENS, bucket.tokens + Math.max(0, nowMs - bucket.refilledAt) / REFILL_MS);
  bucket.refilledAt = nowMs;
  // A longer lockout comes from a clock that was ahead.
  bucket.lockedUntil = Math.min(bucket.lockedUntil, nowMs + LONGEST_LOCKOUT_MS);
  const steps = bucket.tier > 0 ? Math.floor((nowMs - bucket.lockedUntil) / TIER_DECAY_MS) : 0;
  if (steps > 0) {
    bucket.tier = Math.max(0, bucket.tier - steps);
    bucket.lockedUntil += steps * TIER_DECAY_MS;
    saveLockouts();
  }
  return bucket;
}

/** Starts a lockout if no token is left. */
function waitFor(bucket: SendRateBucket, nowMs: number): number {
  if (bucket.lockedUntil > nowMs) return bucket.lockedUntil - nowMs;
  if (bucket.tokens >= 1) return 0;
  const lockoutMs = SEND_LOCKOUTS_MS[Math.min(bucket.tier, SEND_LOCKOUTS_MS.length - 1)] ?? LONGEST_LOCKOUT_MS;
  bucket.tier = Math.min(MAX_TIER, bucket.tier + 1);
  bucket.lockedUntil = nowMs + lockoutMs;
  bucket.tokens = 0;
  saveLockouts();
  return lockoutMs;
}

/** Lockouts also apply in other tabs and after a reload. */
function loadLockouts(nowMs: number): void {
  if (isLoaded) return;
  isLoaded = true;
  globalThis.addEventListener?.('storage', onStorage);
  registerExitReset('send rate limits', resetSendRateLimits);
  for (const [communityId, stored] of Object.entries(readLocalObject(SEND_LIMIT_KEY) ?? {})) {
    const { lockedUntil, tier } = (stored ?? {}) as { readonly lockedUntil?: unknown; readonly tier?: unknown };
    if (typeof tier !== 'number' || !Number.isInteger(tier) || tier < 1) continue;
    if (typeof lockedUntil !== 'number' || !Number.isFinite(lockedUntil) || lockedUntil <= 0) continue;
    const known = buckets.get(communityId) ?? {
      tokens: MAX_TOKENS,
      refilledAt: nowMs,
      tier: 0,
      lockedUntil: -Infinity,
    };
    known.tier = Math.max(known.tier, Math.min(tier, MAX_TIER));
    known.lockedUntil = Math.max(known.lockedUntil, lockedUntil - deviceMs() + steadyMs());
    buckets.set(communityId, known);
  }
}

const onStorage = ({ key }: StorageEvent): void => {
  if (key === SEND_LIMIT_KEY) isLoaded = false;
};

function saveLockouts(): void {
  const locked = [...buckets].flatMap(([communityId, { lockedUntil, tier }]) =>
    tier > 0 ? [[communityId, { tier, lockedUntil: lockedUntil - steadyMs() + deviceMs() }] as const] : [],
  );
  writeLocal(SEND_LIMIT_KEY, locked.length > 0 ? JSON.stringify(Object.fromEntries(locked)) : null);
}

const UNITS = [
  ['second', 1],
  ['minute', MINUTE],
  ['hour', HOUR],
] as const;

/** Rounded up, so that users don't retry too early. */
function inWords(ms: number): string {
  const seconds = Math.max(1, Math.ceil(ms / 1000));
  const [unit, length] = UNITS.find(([, each]) => Math.ceil(seconds / each) < 60) ?? UNITS[2];
  return new Intl.RelativeTimeFormat(currentLocale()).format(Math.ceil(seconds / length), unit);
}
