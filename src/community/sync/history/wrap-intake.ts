// Decrypts, stores and announces the wraps that a round has read.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { LEAST_PAGE } from '#src/core/relay/read-in-pages.ts';
import { WrittenIdSet } from '#src/core/store/written-id-set.ts';
import { isOldRow } from '#src/community/protocol/rules/old-key-rule.ts';
import type { Community, CommunityChannel, OpenedRumorRow } from '#src/community/protocol/types.ts';
import { lateRowsOfMembers, storedOldKeyRules } from '../opening/late-rows.ts';
import { openChatBatch } from '../opening/open-chat-batch.ts';
import { CHANNEL_MESSAGE_KINDS } from '../store/channel-kinds.ts';
import { queryChannelMessagesByIds } from '../store/channel-queries.ts';
import { ingestChannelMessages } from '../store/ingest-channel-messages.ts';
import { filterUnseenPlaneWraps, markPlaneWrapsSeen } from '../store/seen-wraps.ts';
import type { Throttle } from './throttle.ts';

interface IntakeSetup {
  readonly community: Community;
  readonly channel: Pick<CommunityChannel, 'idHex' | 'streams'>;
  readonly signal: AbortSignal;
  /** Whether the channel isn't visible, so that decrypted messages needn't stay in memory. */
  readonly inBackground: boolean;
  readonly onOpened?: (count: number) => void;
}

export interface IntakeOptions {
  /** Also open wraps that were seen before this page was loaded. */
  readonly reopen?: boolean;
  /** Throttles the announcement of new messages. Without it, they are announced immediately. */
  readonly throttle?: Throttle;
  /** Whether the result is needed. Counting takes a query of the store. */
  readonly countNew?: boolean;
}

/** Conversations rarely have more in an hour. Much of what is old can be by people who have left since. */
const BUSY_HOUR_WRAPS = 50;

/** Wraps opened and stored by this page. */
const openedHere = new WrittenIdSet();

export const forgetOpenedWraps = (): void => openedHere.clear();

export class WrapIntake {
  readonly #setup: IntakeSetup;
  #turn: Promise<unknown> = Promise.resolve();
  opened = 0;
  unopened = 0;
  /** If `true`, nothing counts as read any more, because unsaved messages have to be requested again. */
  storeFailed = false;
  /** For each wrap: whether it is void, or under an old key by somebody who isn't on the present member list. */
  readonly #isStrange = new Map<string, boolean>();

  constructor(setup: IntakeSetup) {
    this.#setup = setup;
  }

  /**
   * Whether somebody who was locked out is probably flooding the key under which this page was written. `undefined` if
   * the device knew most of it before.
   */
  isFlood(page: readonly NostrEvent[]): boolean | undefined {
    const dates = page.map(({ created_at }) => created_at);
    const hours = (Math.max(...dates) - Math.min(...dates)) / 3_600;
    if (page.length <= hours * BUSY_HOUR_WRAPS) return false;
    const areStrange = page.flatMap(({ id }) => this.#isStrange.get(id) ?? []);
    if (areStrange.length * 2 < page.length) return undefined;
    return areStrange.filter(Boolean).length * 2 > page.length;
  }

  /**
   * Resolves to the number of messages that were new to the device. If there were no messages at all, it is the number
   * of new wraps: thousands of reactions, for example, can lie between two messages.
   */
  take(wraps: readonly NostrEvent[], options: IntakeOptions = {}): Promise<number> {
    // Relays send the same wraps concurrently. Processing pages sequentially opens each wrap only once.
    const turn = this.#turn.then(() => this.#take(wraps, options));
    this.#turn = turn.catch(() => {});
    return turn;
  }

  async #take(
    wraps: readonly NostrEvent[],
    { reopen = false, throttle, countNew = false }: IntakeOptions,
  ): Promise<number> {
    const { community, channel, signal, inBackground, onOpened } = this.#setup;
    const unread = reopen ? wraps.filter(({ id }) => !openedHere.has(id)) : await filterUnseenPlaneWraps(wraps);
    const inTime = await openChatBatch(unread, channel, { signal, remember: !inBackground });
    const rows = [...inTime, ...(await lateRowsOfMembers(community, channel, unread))];
    if (signal.aborted) return 0;
    this.opened += rows.length;
    this.unopened += new Set(unread.map(({ id }) => id)).size - rows.length;
    const opened = new Set<string>(rows.map(({ wrapId }) => wrapId));
    for (const { id } of unread) this.#isStrange.set(id, !opened.has(id));
    if (rows.length === 0) return unread.length;
    onOpened?.(this.opened);

    const ids = rows.filter(({ kind }) => CHANNEL_MESSAGE_KINDS.includes(kind)).map(({ rumorId }) => rumorId);
    const known = countNew ? await queryChannelMessagesByIds(community.idHex, channel.idHex, ids).catch(() => []) : [];
    if (!(await ingestChannelMessages(community.idHex, rows, { ring: !throttle }))) {
      this.storeFailed = true;
      return 0;
    }
    throttle?.ring();
    markPlaneWrapsSeen(rows.map(({ wrapId }) => wrapId));
    for (const { wrapId } of rows) openedHere.add(wrapId);
    const strange = await strangeRows(community, rows).catch(() => []); // Then reading goes on as usual.
    for (const { wrapId } of strange) this.#isStrange.set(wrapId, true);
    return ids.length > 0 ? ids.length - known.length : unread.length;
  }
}

async function strangeRows(community: Community, rows: readonly OpenedRumorRow[]): Promise<OpenedRumorRow[]> {
  const old = rows.filter(isOldRow(community));
  if (old.length < LEAST_PAGE) return [];
  const { given } = await storedOldKeyRules(community);
  return given ? old.filter(({ author }) => given.get(author) !== community.rootEpoch) : [];
}
