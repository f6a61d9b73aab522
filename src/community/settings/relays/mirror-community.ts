// Copies everything that a community has to the relays of a new list. Each part is read from every relay and sent to
// those that lack some of it, so that a new attempt after an interruption quickly catches up.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { sendAtPace } from '#src/core/publish/send-at-pace.ts';
import { isObsoleteFor } from '#src/core/publish/final-refusal.ts';
import { mapAbreast } from '#src/core/relay/in-slices.ts';
import { isSilence, refusalKind } from '#src/core/relay/relay-rejection-text.ts';
import { lendStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { currentControlStreamKey } from '#src/community/protocol/editions/control-stream-keys.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { isStaffOnly } from './is-staff-only.ts';
import { type MirrorPart, mirrorParts } from './mirror-parts.ts';
import { readRelayToEnd } from './read-relay-to-end.ts';

type Pool = Pick<RelayPool, 'relay'>;

/**
 * `fetch`: `done` events were found. `publish`: `relay` has `done` of `total` events. `edition`: the new list is
 * published.
 */
export interface MirrorProgress {
  readonly phase: 'fetch' | 'publish' | 'edition';
  readonly relay: string;
  readonly done: number;
  readonly total: number;
}

interface MirrorCount {
  readonly accepted: number;
  readonly rejected: number;
}

export interface MirrorResult {
  readonly found: number;
  /** For each relay of the new list, how many events it has and how many it lacks. */
  readonly perRelay: ReadonlyMap<RelayUrl, MirrorCount>;
  /** The former relays that were read completely. */
  readonly readToEnd: readonly RelayUrl[];
  /** The relays of the new list that have everything now, except for dispensable events. */
  readonly complete: readonly RelayUrl[];
  /** How many dispensable events each relay lacks. */
  readonly spared: ReadonlyMap<RelayUrl, number>;
  /** The relays of the new list on which members would see nothing. They don't count as complete. */
  readonly staffOnly: readonly RelayUrl[];
}

export interface MirrorOptions {
  readonly signal: AbortSignal;
  /** Only copies what has arrived since then. */
  readonly sinceSecs?: number;
  /** Copies on even if no relay can have everything, because the community doesn't depend on it. */
  readonly isRefill?: boolean;
  readonly onProgress?: (progress: MirrorProgress) => void;
}

const SEND_TIMEOUT_MS = 8_000;
const SENT_ABREAST = 10;
/** A relay that hasn't answered this many events in a row gets no more. */
const UNANSWERED_TO_GIVE_UP = 20;

export async function mirrorCommunityToRelays(
  pool: Pool,
  community: Community,
  state: ControlState,
  targets: readonly RelayUrl[],
  options: MirrorOptions,
): Promise<MirrorResult> {
  const mirror = new CommunityMirror(pool, community.relays, targets, options);
  const { pk: entriesPk, restricted } = currentControlStreamKey(community);
  const isFirstCopy = options.sinceSecs === undefined;
  for await (const part of mirrorParts(community, state)) {
    await mirror.copy(part);
    const hasEntries = part.keys.some(({ pk }) => pk === entriesPk);
    if (hasEntries && restricted && isFirstCopy) await mirror.findStaffOnly(entriesPk);
    if (mirror.isHopeless) break;
  }
  const { result } = mirror;
  const counts = [...result.perRelay].map(
    ([relay, { accepted, rejected }]) => `${relay}: ${accepted}, lacks ${rejected}`,
  );
  syncLog('mirror', `${community.idHex.slice(0, 8)}: ${result.found} event(s) found; ${counts.join('; ')}`);
  return result;
}

class CommunityMirror {
  readonly #pool: Pool;
  readonly #sources: readonly RelayUrl[];
  readonly #targets: readonly RelayUrl[];
  readonly #options: MirrorOptions;
  readonly #counts: Map<RelayUrl, MirrorCount>;
  /** Relays that couldn't be read completely. They aren't asked again. */
  readonly #unread = new Set<RelayUrl>();
  /** Relays that accept no more events. */
  readonly #closed = new Set<RelayUrl>();
  readonly #incomplete = new Set<RelayUrl>();
  readonly #spared = new Map<RelayUrl, number>();
  readonly #staffOnly = new Set<RelayUrl>();
  #found = 0;
  #parts = 0;

  constructor(pool: Pool, sources: readonly RelayUrl[], targets: readonly RelayUrl[], options: MirrorOptions) {
    this.#pool = pool;
    this.#sources = sources;
    this.#targets = targets;
    this.#options = options;
    this.#counts = new Map(targets.map((relay) => [relay, { accepted: 0, rejected: 0 }]));
  }

  get result(): MirrorResult {
    return {
      found: this.#found,
      perRelay: this.#counts,
      readToEnd: this.#sources.filter((relay) => !this.#unread.has(relay)),
      complete: this.#targets.filter((relay) => !this.#incomplete.has(relay)),
      spared: this.#spared,
      staffOnly: [...this.#staffOnly],
    };
  }

  /** Whether copying the rest would be pointless. */
  get isHopeless(): boolean {
    const { complete, readToEnd } = this.result;
    return readToEnd.length === 0 || (complete.length === 0 && !this.#options.isRefill);
  }

  async copy(part: MirrorPart): Promise<void> {
    this.#options.signal.throwIfAborted();
    const relays = [...new Set([...this.#sources, ...this.#targets])];
    const giveBackKeys = lendStreamAuthKeys(part.keys, relays);
    try {
      const events = new Map<string, NostrEvent>();
      const readable = relays.filter((relay) => !this.#unread.has(relay));
      const reads = readable.map(async (relay) => [relay, await this.#gather(relay, part, events)] as const);
      const held = new Map(await Promise.all(reads));
      this.#found += events.size;
      for (const relay of this.#targets) await this.#complete(relay, part, events, held.get(relay));
    } finally {
      giveBackKeys();
    }
    this.#parts++;
  }

  async findStaffOnly(entriesPk: Pubkey): Promise<void> {
    const find = async (relay: RelayUrl) => {
      if (!(await isStaffOnly(relay, entriesPk))) return;
      this.#staffOnly.add(relay);
      this.#incomplete.add(relay);
    };
    await Promise.all(this.result.complete.map(find));
  }

  async #gather(relay: RelayUrl, part: MirrorPart, events: Map<string, NostrEvent>): Promise<ReadonlySet<string>> {
    const { onProgress, sinceSecs } = this.#options;
    const held = await this.#read(relay, part, (page) => {
      for (const event of page) events.set(event.id, event);
      onProgress?.({ phase: 'fetch', relay, done: this.#found + events.size, total: 0 });
    });
    // Every community has control entries: a current relay without any has lost them, or hides them.
    const isBare = this.#parts === 0 && sinceSecs === undefined && held.size === 0;
    if (isBare && this.#sources.includes(relay)) this.#unread.add(relay);
    return held;
  }

  /** Resolves to the ids of the events that the relay has of this part. */
  async #read(relay: RelayUrl, part: MirrorPart, onPage?: (page: readonly NostrEvent[]) => void): Promise<Set<string>> {
    const { signal, sinceSecs } = this.#options;
    const held = new Set<string>();
    const take = (page: readonly NostrEvent[]) => {
      for (const { id } of page) held.add(id);
      onPage?.(page);
    };
    if (await readRelayToEnd(this.#pool, relay, { ...part, signal, sinceSecs, onPage: take })) return held;
    this.#unread.add(relay);
    syncLog('mirror', `${relay} has not given everything`);
    return held;
  }

  /** Sends a relay the events that it lacks, and checks that it keeps them. */
  async #complete(
    relay: RelayUrl,
    part: MirrorPart,
    events: ReadonlyMap<string, NostrEvent>,
    held: ReadonlySet<string> = new Set(),
  ): Promise<void> {
    const { onProgress, signal } = this.#options;
    const lacking = [...events.values()].filter(({ id }) => !held.has(id));
    const { accepted, rejected } = this.#counts.get(relay)!;
    const before = accepted + rejected + events.size - lacking.length;
    const onCount = (count: number) =>
      onProgress?.({ phase: 'publish', relay, done: before + count, total: this.#found });
    let missing: readonly NostrEvent[] = lacking;
    if (lacking.length > 0 && !this.#closed.has(relay)) {
      const { isClosed, obsolete } = await publishMirrorWraps(this.#pool, relay, lacking, signal, onCount);
      if (isClosed) this.#closed.add(relay);
      const kept = isClosed ? undefined : await this.#read(relay, part);
      missing = lacking.filter(({ id }) => !kept?.has(id) && !obsolete.has(id));
    }
    this.#counts.set(relay, {
      accepted: accepted + events.size - missing.length,
      rejected: rejected + missing.length,
    });
    if (this.#incomplete.has(relay)) return;
    const owed = await countOwed(part, missing);
    if (owed > 0 && !part.isSpare) this.#incomplete.add(relay);
    else if (owed > 0) this.#spared.set(relay, (this.#spared.get(relay) ?? 0) + owed);
  }
}

interface MirrorSending {
  /** Events that their authors have deleted on this relay. They needn't be restored. */
  readonly obsolete: ReadonlySet<string>;
  /** Whether the relay accepts no more events. */
  readonly isClosed: boolean;
}

/** Sends the oldest events first, and refused ones a second time. Waits for relays that accept few at a time. */
async function publishMirrorWraps(
  pool: Pool,
  relay: RelayUrl,
  events: readonly NostrEvent[],
  signal: AbortSignal,
  onCount?: (done: number) => void,
): Promise<MirrorSending> {
  const obsolete = new Set<string>();
  let done = 0;
  let unanswered = 0;
  let isClosed = false;
  const sendAll = async (some: readonly NostrEvent[]): Promise<readonly NostrEvent[]> => {
    const refused: NostrEvent[] = [];
    await mapAbreast(some, SENT_ABREAST, async (event) => {
      signal.throwIfAborted();
      if (isClosed) return;
      try {
        await sendAtPace(pool, relay, event, { timeoutMs: SEND_TIMEOUT_MS });
        onCount?.(++done);
        unanswered = 0;
      } catch (error) {
        if (isObsoleteFor(error)) obsolete.add(event.id);
        else refused.push(event);
        unanswered = isSilence(error) ? unanswered + 1 : 0;
        isClosed ||= unanswered >= UNANSWERED_TO_GIVE_UP || isRateLimitError(error);
      }
    });
    return refused;
  };
  await sendAll(await sendAll(events.toSorted((a, b) => a.created_at - b.created_at)));
  return { obsolete, isClosed: isClosed || (done === 0 && unanswered > 0) };
}

/** Because sending waits for slow relays, this error only gets here after a relay has accepted nothing for minutes. */
const isRateLimitError = (error: unknown): boolean => refusalKind(error) === 'busy';

/** Counts the events that users would miss on a relay that lacks them. Junk and expired events don't matter. */
async function countOwed(part: MirrorPart, events: readonly NostrEvent[]): Promise<number> {
  const lasting = events.filter(({ tags }) => !isExpired(tags, nowSeconds()));
  return lasting.length > 0 ? (await part.open(lasting)).length : 0;
}
