// The conversations to which an account has recently written, for the phone's share sheet and launcher.
import { nowSeconds } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { SHARE_SENT_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { buildRouteBasePath } from '#src/shell/routes/route-functions.ts';
import { parseRoutePath } from '#src/shell/routes/route-path.ts';

export interface ShareSentEntry {
  /** In seconds. */
  readonly sentAt: number;
  /** Undefined for private conversations. */
  readonly label?: string | undefined;
  readonly iconUrl?: string | undefined;
}

export interface ShareTarget {
  readonly route: string;
  readonly entry: ShareSentEntry;
}

const MAX_TARGETS = 32;

/** By account and path. */
const sent = new KvPrefixMap<ShareSentEntry>({ prefix: SHARE_SENT_PREFIX });

export const shareTargetsReady = (): Promise<void> => sent.ready();
export const subscribeShareTargets = (listener: () => void): Release => sent.subscribe(listener);

/** Call it after sending a message. */
export function recordShareSent(
  self: Pubkey | undefined,
  route: string,
  { label, iconUrl }: Omit<ShareSentEntry, 'sentAt'> = {},
): void {
  if (!self || !route) return;
  sent.set(`${self}:${route}`, { sentAt: nowSeconds(), ...(label && { label }), ...(iconUrl && { iconUrl }) });
  void sent.ready().then(() => {
    for (const old of targetsOf(self).slice(MAX_TARGETS)) sent.delete(`${self}:${old.route}`);
  });
}

/** Latest first, each conversation once. */
export function recentShareTargets(self: Pubkey | undefined): readonly ShareTarget[] {
  const targets = new Map<string, ShareTarget>();
  for (const { route, entry } of self ? targetsOf(self) : []) {
    const parsed = parseRoutePath(route);
    const base = parsed ? buildRouteBasePath(parsed) : route;
    if (!targets.has(base)) targets.set(base, { route: base, entry });
  }
  return [...targets.values()];
}

const targetsOf = (self: Pubkey): ShareTarget[] =>
  sent
    .ids()
    .flatMap((id) => {
      const entry = id.startsWith(`${self}:`) ? sent.get(id) : undefined;
      return typeof entry?.sentAt === 'number' ? [{ route: id.slice(self.length + 1), entry }] : [];
    })
    .toSorted((one, other) => other.entry.sentAt - one.entry.sentAt);
