// Finds out whether the keys of a community were replaced while this device was away. Until then, no messages and
// guestbook entries from there are accepted.
import { sleep, steadyMs } from '#src/core/clock.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { CommunityId, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import {
  channelRekeysScope,
  communityControlScope,
  communityGuestbookScope,
  communityRekeyScope,
} from '#src/core/names/wire-scopes.ts';
import { holdKnownProfiles } from '#src/core/profiles/profile-sync.ts';
import { onRelaySocketOpen } from '#src/core/relay/relay-pool.ts';
import { collectUntilEose } from '#src/core/relay/relay-set-query.ts';
import { settleWithGrace } from '#src/core/relay/settle-with-grace.ts';
import { registerStreamAuthKeys, showStreams } from '#src/core/relay/stream-auth.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { uncoverPage } from '#src/core/sync/page-cover.ts';
import { onLiveRequestAnswered } from '#src/core/wire/relay-subscription.ts';
import { readWireCursor, wireCursorsReady } from '#src/core/wire/wire-cursors.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { ROOT_SCOPE_HEX } from '#src/community/protocol/blobs/key-blobs.ts';
import { currentControlStreamKey } from '#src/community/protocol/editions/control-stream-keys.ts';
import { guestbookAuthorityMap } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { rootNameOf } from '#src/community/protocol/keys/root-name.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { hasOldRows } from '#src/community/protocol/rules/old-key-rule.ts';
import type { Community, OpenedRumorRow, PlainRumor, StreamKey } from '#src/community/protocol/types.ts';
import { placesSignature } from '../channels/places-signature.ts';
import { controlFloorsFor } from '../control/control-memory.ts';
import { isFoldViewed } from '../control/deferred-folds.ts';
import { openWraps } from '../control/planes/open-wraps.ts';
import { isCommunityLost, otherSiteRelays } from '../control/planes/site-relays.ts';
import { waitForStreamAuth } from '../history/wait-for-stream-auth.ts';
import { clearKeyWaits, keysKnown, setKeyWait } from '../keys/keys-known.ts';
import { storedOldKeyRules } from '../opening/late-rows.ts';
import { controlSnapshotIds } from '../store/control-snapshot-marks.ts';
import { loadPlaneRumors } from '../store/plane-rumors.ts';
import { nextKeyStreams } from './gather-wire-planes.ts';

/** Limits the check, because messages may be waiting for it. */
const LONGEST_MS = 15_000;
/** Limits it if keys were announced that the device is still following. On a busy one, that can take long. */
const LONGEST_WITH_NEWS_MS = 60_000;
/**
 * With more wraps than an announcement for a large community has, people who were locked out are flooding the address.
 * On new devices, the check is prolonged less for them, because these show nothing until it ends.
 */
const FLOOD_WRAPS = 300;
const LONGEST_WITH_FLOOD_MS = 30_000;
/** How long after the first announcement further ones are awaited as well. Otherwise, junk could prolong the check. */
const NEWS_MS = 3_000;
/** How long to wait for the other relays once one has answered. */
const GRACE_MS = 250;
const LISTS_CHECK_MS = 300;
const SCREENS_READ_MS = 150;
const SCREENS_FOLD_MS = 50;
/** Anyone who has the old keys can write there as well. Behind this many wraps, an announcement may be hidden. */
const MAX_WRAPS = 20;

/** After this long without a message from any relay, the keys may have been replaced. */
const AWAY_MS = 30_000;

type Pool = Pick<RelayPool, 'relay'>;
type WatchedPool = Pool & Pick<RelayPool, 'relays'>;

/** Checks whether a community's keys have been replaced since this device was last connected. */
class KeyCheck {
  readonly community: Community;
  readonly #keys: readonly StreamKey[];
  readonly #end = new AbortController();
  #firstNewsMs: number | undefined;
  #wrapCount = 0;
  readonly ended: Promise<void> = this.#endInTime();
  /**
   * Wraps that may be announcements and are being opened, which takes long on a busy device, and the check of the site's
   * relays.
   */
  readonly #opening = new Set<Promise<unknown>>();
  /** By scope, when an announcement arrived that hasn't been followed up yet. */
  readonly #news = new Map<string, number>();
  /**
   * Whether the device has read these streams before. Then the live subscription requests what is new. Otherwise,
   * everything has to be requested.
   */
  readonly #hasBeenThere: Promise<boolean>;
  #lists: Promise<void> | undefined;

  /** Whether the device has just followed the community to this root. */
  readonly hasMoved: boolean;
  /** Whether the device had the community before this page was opened. */
  readonly isReturning: Promise<boolean>;

  constructor(community: Community, last?: KeyCheck) {
    this.community = community;
    this.#keys = nextKeyStreams(community);
    const isRead = (relay: RelayUrl) => readWireCursor(relay, this.#filter) !== undefined;
    // The device can have read the relay for another community.
    const hasEntries = loadPlaneRumors(community.idHex, 'control', { limit: 1 }).then(
      ({ length }) => length > 0,
      () => true,
    );
    const isKnown = wireCursorsReady().then(async () => community.relays.some(isRead) && (await hasEntries));
    this.hasMoved = last !== undefined && rootNameOf(last.community) !== rootNameOf(community);
    // After a move, the next root may have been announced long ago.
    this.#hasBeenThere = isKnown.then((is) => is && !this.hasMoved);
    this.isReturning = last ? last.isReturning : isKnown;
  }

  get isRunning(): boolean {
    return !this.#end.signal.aborted;
  }

  get hasNews(): boolean {
    return this.isRunning && this.#news.size > 0;
  }

  end(): void {
    if (this.isRunning) syncLog('keys', `${this.community.idHex}@${this.community.rootEpoch}: known`);
    this.#end.abort();
  }

  async begin(pool: Pool): Promise<void> {
    const hasBeenThere = await this.#hasBeenThere;
    const others = otherSiteRelays(this.community);
    const siteCheck = others.length > 0 ? this.#checkSite(pool, others) : undefined;
    if (siteCheck) this.noteOpening(siteCheck);
    if (hasBeenThere) return;
    await this.#readNews(pool, this.community.relays);
    await siteCheck;
    if (!this.hasNews) this.end();
  }

  /**
   * Relays that a community has left don't know of its next keys, and the live subscription may wait for them in vain. So
   * the check is only complete when one of them has shown an entry, or the site's relays have answered.
   */
  async #checkSite(pool: Pool, relays: readonly RelayUrl[]): Promise<void> {
    const reading = this.#readNews(pool, relays);
    const isLost = await isCommunityLost(this.community, this.#end.signal);
    if (isLost && (await reading) && !this.hasNews) this.end();
  }

  /** Resolves to whether any of the relays has answered. */
  async #readNews(pool: Pool, relays: readonly RelayUrl[]): Promise<boolean> {
    registerStreamAuthKeys(this.#keys, relays);
    const asked = relays.map((relay) => this.#ask(pool, relay));
    // A relay that can't be reached fails first, and knows nothing.
    await Promise.any(asked).catch(() => {});
    const answers = await settleWithGrace(asked, GRACE_MS);
    const wraps = answers.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value : []));
    this.noteNews(wraps.length, await openWraps(wraps, this.#keys));
    return answers.some(({ status }) => status === 'fulfilled');
  }

  /** Called when a relay has sent what is new since the last visit. */
  async noteAnswer(request: readonly NostrFilter[]): Promise<void> {
    const [next] = this.#keys;
    const isAsked = request.some(({ authors }) => next && authors?.includes(next.pk));
    if (!isAsked || !this.isRunning || !(await this.#hasBeenThere)) return;
    await sleep(GRACE_MS, this.#end.signal);
    // Of wraps that several relays send, only the first copy is opened, so this relay's answer can be complete earlier.
    await Promise.allSettled(this.#opening);
    if (!this.hasNews) this.end();
  }

  noteOpening(opening: Promise<unknown>): void {
    this.#opening.add(opening);
    const forget = () => void this.#opening.delete(opening);
    opening.then(forget, forget);
  }

  /** `rows`: the announcements among the wraps. */
  noteNews(wrapCount: number, rows: readonly PlainRumor[]): void {
    const { idHex, privateChannels } = this.community;
    this.#wrapCount += wrapCount;
    const announced = wrapCount >= MAX_WRAPS ? [communityRekeyScope(idHex)] : rekeyScopes(idHex, rows);
    // Without private channels, nothing follows their keys, and anyone who has the old keys can announce some.
    const scopes = announced.filter((scope) => privateChannels.length > 0 || scope === communityRekeyScope(idHex));
    if (!this.isRunning || scopes.length === 0) return;
    syncLog('keys', `${idHex}@${this.community.rootEpoch}: new ones were announced`);
    this.#firstNewsMs ??= steadyMs();
    if (steadyMs() - this.#firstNewsMs < NEWS_MS) for (const scope of scopes) this.#news.set(scope, steadyMs());
    // The page waits for messages, and these for the new keys, which only the complete page follows.
    uncoverPage();
    markBootSettled();
    // The code that follows new keys may not know of the announcement yet.
    announceWireScopes(scopes);
  }

  noteCheck(scope: string, begunMs: number): void {
    if ((this.#news.get(scope) ?? Infinity) > begunMs) return;
    this.#news.delete(scope);
    if (this.#news.size === 0) this.end();
  }

  /** Waits for the member lists if these messages can't be judged without them. */
  async waitForLists(rows: readonly OpenedRumorRow[] | undefined): Promise<void> {
    const isAsked = !rows || hasOldRows(this.community, [rows]);
    // The first root has no member list.
    if (isAsked && this.community.rootEpoch > 0n) await (this.#lists ??= listsKnown(this.community));
  }

  get #filter() {
    return { kinds: [STREAM_WRAP_KIND], authors: this.#keys.map(({ pk }) => pk) };
  }

  async #endInTime(): Promise<void> {
    await sleep(LONGEST_MS, this.#end.signal);
    const isPatient = this.#wrapCount < FLOOD_WRAPS || (await this.isReturning);
    const longestMs = isPatient ? LONGEST_WITH_NEWS_MS : LONGEST_WITH_FLOOD_MS;
    if (this.hasNews) await sleep(longestMs - LONGEST_MS, this.#end.signal);
    this.end();
  }

  async #ask(pool: Pool, relay: RelayUrl): Promise<readonly NostrEvent[]> {
    await waitForStreamAuth(relay, () => this.#keys);
    const filters = [{ ...this.#filter, limit: MAX_WRAPS }];
    return collectUntilEose(pool.relay(relay), filters, { signal: this.#end.signal, cache: false });
  }
}

const checks = new Map<CommunityId, KeyCheck>();

/** A root can be replaced by another one of the same epoch. */
const placeNameOf = (community: Community): string => `${placesSignature(community)}:${rootNameOf(community)}`;

/** Checks now, and whenever the device has been offline. */
export function watchForNewKeys(pool: WatchedPool, communities: readonly Community[]): Release {
  for (const community of communities) {
    const known = checks.get(community.idHex);
    if (!known || placeNameOf(known.community) !== placeNameOf(community)) check(pool, community);
  }
  const releases = [
    onLiveRequestAnswered((request) => {
      for (const { idHex } of communities) void checks.get(idHex)?.noteAnswer(request);
    }),
    onRelaySocketOpen((url) => {
      for (const { idHex, relays } of communities) {
        const last = checks.get(idHex);
        const heardMs = Math.max(...relays.map((relay) => pool.relays.get(relay)?.heardMs ?? 0));
        const wasAway = steadyMs() - heardMs > AWAY_MS && relays.some((relay) => relay === url);
        if (wasAway && last?.isRunning === false) check(pool, last.community);
      }
    }),
  ];
  return () => {
    for (const release of releases) release();
  };
}

/** For a community that is opened before the account's services run. Its keys log in before those of other streams. */
export function watchOpenCommunity(pool: WatchedPool, community: Community): Release {
  const hide = showStreams(nextKeyStreams(community).map(({ pk }) => pk));
  const stop = watchForNewKeys(pool, [community]);
  return () => {
    hide();
    stop();
  };
}

function check(pool: Pool, community: Community): void {
  registerExitReset('new keys', () => {
    for (const last of checks.values()) last.end();
    checks.clear();
    clearKeyWaits();
  });
  const { idHex } = community;
  const last = checks.get(idHex);
  const next = new KeyCheck(community, last);
  checks.set(idHex, next);
  last?.end();
  setKeyWait(idHex, async (rows) => {
    let now: KeyCheck | undefined;
    // The new keys can have been replaced as well.
    while (now !== checks.get(idHex)) {
      now = checks.get(idHex);
      await now?.ended;
    }
    await now?.waitForLists(rows);
  });
  // The bans arrive after new keys, like the member list.
  holdKnownProfiles(Promise.resolve(keysKnown(idHex, next.hasMoved ? undefined : [])));
  next.begin(pool).catch(() => next.end());
}

/** Resolves when the check is complete. `undefined` if none is in progress. */
export function keyCheckOf(communityIdHex: CommunityId | undefined): Promise<void> | undefined {
  const last = communityIdHex && checks.get(communityIdHex);
  return last?.isRunning ? last.ended : undefined;
}

/**
 * For control entries that arrive after an absence. Otherwise, screens would show for a moment what was changed by people
 * who were locked out and had relays delete their ban.
 */
export function showAfterKeyCheck(communityIdHex: CommunityId, show: () => void): void {
  const check = keyCheckOf(communityIdHex);
  if (check) void check.then(show);
  else show();
}

/**
 * For the first entries under a root. On a new device they wait if new keys were announced: the account's list can have
 * keys from long ago, under which people who were locked out have written since.
 */
export function showFirstEntries(communityIdHex: CommunityId, show: () => void): void {
  const check = checks.get(communityIdHex);
  if (!check?.hasNews) {
    show();
    return;
  }
  void check.isReturning.then(async (isReturning) => {
    // The new keys can have been replaced as well. After a logout, there is no check.
    for (let last = check; !isReturning && last.isRunning; last = checks.get(communityIdHex) ?? last) {
      await last.ended;
    }
    if (checks.has(communityIdHex)) show();
  });
}

/**
 * Resolves when the check is complete, to false if the community has a newer root. Begins the check if the account's
 * services don't run yet.
 */
export async function isCurrentRoot(pool: Pool, community: Community): Promise<boolean> {
  const { idHex } = community;
  if (!checks.has(idHex)) check(pool, community);
  await keysKnown(idHex, []);
  return isLastKnownRoot(community);
}

/** Whether no newer root has been found so far. */
export function isLastKnownRoot(community: Community): boolean {
  const present = checks.get(community.idHex)?.community ?? community;
  return present.rootEpoch < community.rootEpoch || rootNameOf(present) === rootNameOf(community);
}

/**
 * Returns a test for whether the root has been replaced since this call. Reads of its entries can end then: people who
 * were locked out can write thousands there, and the new keys would have to wait.
 */
export function watchForReplacement(community: Community): () => boolean {
  const wasPresent = isLastKnownRoot(community);
  return () => wasPresent && !isLastKnownRoot(community);
}

/**
 * Resolves when these guestbook entries can be stored. Those of a former root also wait for the present member list:
 * without it, people would count who have only joined after being locked out.
 */
export async function guestbookChecked(
  communityIdHex: CommunityId,
  wraps: readonly Pick<NostrEvent, 'pubkey'>[],
): Promise<void> {
  await keysKnown(communityIdHex, []);
  const last = checks.get(communityIdHex);
  const present = last && guestbookAuthorityMap(last.community).live.pk;
  if (wraps.some(({ pubkey }) => pubkey !== present)) await last?.waitForLists(undefined);
}

/** Called when the live subscription has delivered wraps from an address at which new keys are announced. */
export const noteKeyNews = (communityIdHex: CommunityId, wrapCount: number, rows: readonly PlainRumor[]): void =>
  checks.get(communityIdHex)?.noteNews(wrapCount, rows);

/** Called with wraps from there that are still being opened. */
export const noteKeyWraps = (communityIdHex: CommunityId, opening: Promise<unknown>): void =>
  checks.get(communityIdHex)?.noteOpening(opening);

/** Whether messages are waiting for an announcement to be followed up. */
export const awaitsKeyCheck = (communityIdHex: CommunityId): boolean => checks.get(communityIdHex)?.hasNews === true;

/**
 * Records that the keys of `scope` have been checked since `begunMs`, and that there were no new ones for this account.
 */
export const noteKeyCheck = (communityIdHex: CommunityId, scope: string, begunMs: number): void =>
  checks.get(communityIdHex)?.noteCheck(scope, begunMs);

/** The scopes that are affected by announcements of new keys. */
export function rekeyScopes(communityIdHex: CommunityId, rows: readonly PlainRumor[]): string[] {
  if (rows.length === 0) return [];
  const isRoot = ({ tags }: PlainRumor) => tagValue(tags, 'scope') === ROOT_SCOPE_HEX;
  return [
    ...(rows.some(isRoot) ? [communityRekeyScope(communityIdHex)] : []),
    ...(rows.every(isRoot) ? [] : [channelRekeysScope(communityIdHex)]),
  ];
}

/**
 * Waits for the member lists, which show who is a member, and for the entries with the bans: earlier lists also name
 * people who were locked out. They arrive some time after new keys. Never rejects, because messages that wait for them
 * would be lost.
 */
async function listsKnown(community: Community): Promise<void> {
  const timeout = AbortSignal.timeout(LONGEST_MS);
  const { idHex } = community;
  const entries = currentControlStreamKey(community).pk;
  const areStored = () =>
    Promise.all([storedOldKeyRules(community), controlSnapshotIds(idHex, entries)]).then(
      ([{ given }, ids]) => given !== undefined && ids !== undefined,
      () => false,
    );
  if (!(await areStored())) {
    do await sleep(LISTS_CHECK_MS, timeout);
    while (!timeout.aborted && !(await areStored()));
    // Screens have to read them before the messages. The live subscription only announces all together.
    announceWireScopes([communityGuestbookScope(idHex), communityControlScope(idHex)]);
    await sleep(SCREENS_READ_MS);
  }
  // Until screens have folded the new entries, they show the previous root's bans.
  const isOutdated = () => isFoldViewed(foldStateKey(idHex)) && controlFloorsFor(community).size === 0;
  while (isLastKnownRoot(community) && isOutdated() && !timeout.aborted) await sleep(SCREENS_FOLD_MS, timeout);
}
