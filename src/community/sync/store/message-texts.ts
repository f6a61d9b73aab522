// The words of all messages of a community, in memory for as long as somebody searches. The store has no index of words:
// looking through a hundred thousand messages takes it seconds, and this a few milliseconds.
import { nowSeconds, sleep } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { Listeners } from '#src/core/store/listeners.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { firstETagId } from '#src/chat/timeline/fold/message-references.ts';
import { CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';
import { WRITTEN_KINDS } from './channel-kinds.ts';
import { channelOf, communityStore } from './community-store.ts';

/** Reading so many takes less than a frame. */
const PAGE = 1000;
const PAUSE_MS = 1_000;
const KINDS = [...WRITTEN_KINDS, CHANNEL_EDIT_KIND];

export interface MessageText {
  readonly id: string;
  readonly author: string;
  readonly channelId: ChannelId;
  readonly createdAt: number;
  readonly expiresAt: number;
  /** In lower case, as its author has last edited it. */
  readonly text: string;
  readonly tags: string[][];
}

export interface MessageTextsState {
  /** Another number whenever there is more to find, and for each community. */
  readonly revision: number;
  /** Everything that the device has can be found. */
  readonly isComplete: boolean;
}

let revisions = 0;

export class MessageTexts {
  readonly #communityIdHex: CommunityId;
  readonly #changes = new Listeners();
  /** The newest by message and author: only an author's own count, and anybody can write others. */
  readonly #edits = new Map<string, Rumor>();
  readonly #byId = new Map<string, MessageText>();
  /** All that was read, also what can't be found. */
  readonly #seen = new Set<string>();
  /** So many of them the device has no more. */
  #gone = 0;
  #newestFirst: readonly MessageText[] | undefined;
  #update: Promise<void> | undefined;
  #isOver = false;
  #state: MessageTextsState = { revision: ++revisions, isComplete: false };

  constructor(communityIdHex: CommunityId) {
    this.#communityIdHex = communityIdHex;
  }

  /** The same object until there is more to find. */
  get state(): MessageTextsState {
    return this.#state;
  }

  readonly subscribe = (listener: () => void): Release => this.#changes.subscribe(listener);

  /** Reads what has come since. */
  readonly update = (): Promise<void> =>
    (this.#update ??= this.#readNew().finally(() => {
      this.#update = undefined;
    }));

  /** The newest that fit. */
  find(fits: (message: MessageText) => boolean, limit: number): string[] {
    this.#newestFirst ??= [...this.#byId.values()].sort((a, b) => b.createdAt - a.createdAt);
    const [ids, nowSecs]: [string[], number] = [[], nowSeconds()];
    for (const message of this.#newestFirst) {
      if (ids.length >= limit) break;
      if (message.expiresAt > nowSecs && fits(message)) ids.push(message.id);
    }
    return ids;
  }

  close(): void {
    this.#isOver = true;
  }

  async #readNew(): Promise<void> {
    // The newest are read in any case: as many can have expired as have come.
    while ((await this.#readDown(await this.#count())) && !this.#hasAll(await this.#count())) {
      // While older history is being fetched there is always more.
      await sleep(PAUSE_MS);
    }
  }

  async #count(): Promise<number> {
    return (await communityStore(this.#communityIdHex).count([{ kinds: KINDS }])).count;
  }

  #hasAll(count: number): boolean {
    return this.#seen.size - this.#gone >= count;
  }

  /** From the newest message to the oldest that is missing, which can lie anywhere. Tells whether there was any. */
  async #readDown(count: number): Promise<boolean> {
    const before = this.#seen.size;
    let told = before;
    for (let until = Infinity; !this.#isOver;) {
      const filter = { kinds: KINDS, limit: PAGE, ...(until < Infinity && { until }) };
      const page = await communityStore(this.#communityIdHex).query([filter]);
      for (const event of page) this.#take(event);
      const oldest = page.at(-1)?.created_at ?? 0;
      if (page.length < PAGE) this.#gone = Math.max(0, this.#seen.size - (await this.#count()));
      if (page.length < PAGE || this.#hasAll(count)) break;
      // A whole page of one second: what it lacks can't be read, but what is older can.
      until = oldest === until ? oldest - 1 : oldest;
      // Whoever waits sees the newest at once, and the rest in a few steps.
      if (this.#seen.size < told * 2 || this.#state.isComplete) continue;
      told = this.#seen.size;
      this.#tell();
    }
    const hasFound = this.#seen.size > before;
    if (hasFound || !this.#state.isComplete) this.#tell(true);
    return hasFound;
  }

  #take(event: Rumor): void {
    const { content, created_at: createdAt, id, pubkey: author, tags } = event;
    if (this.#seen.has(id)) return;
    this.#seen.add(id);
    this.#newestFirst = undefined;
    const channelId = channelOf(event);
    if (event.kind === CHANNEL_EDIT_KIND) this.#takeEdit(event);
    if (event.kind === CHANNEL_EDIT_KIND || !channelId) return;
    const text = (this.#edits.get(`${id} ${author}`)?.content ?? content).toLowerCase();
    const expiresAt = expirationOf(tags) ?? Infinity;
    this.#byId.set(id, { id, author, channelId, createdAt, expiresAt, text, tags });
  }

  #takeEdit(edit: Rumor): void {
    const id = firstETagId(edit) ?? '';
    const name = `${id} ${edit.pubkey}`;
    if ((this.#edits.get(name)?.created_at ?? 0) > edit.created_at) return;
    this.#edits.set(name, edit);
    const message = this.#byId.get(id);
    if (message?.author === edit.pubkey) this.#byId.set(id, { ...message, text: edit.content.toLowerCase() });
  }

  #tell(isComplete = this.#state.isComplete): void {
    this.#state = { revision: ++revisions, isComplete };
    this.#changes.notify();
  }
}

interface Holding {
  readonly texts: MessageTexts;
  users: number;
  closing?: ReturnType<typeof setTimeout> | undefined;
}

const held = new Map<CommunityId, Holding>();
/** Whoever comes back from a result finds the others at once. */
const LINGER_MS = 300_000;

/** Nothing while nobody searches. */
export const messageTextsOf = (communityIdHex: CommunityId): MessageTexts | undefined =>
  held.get(communityIdHex)?.texts;

/** Has the texts of a community at hand until a while after the search is over, and tells when there are more. */
export function watchMessageTexts(communityIdHex: CommunityId, listener: () => void): Release {
  registerExitReset('message texts', forgetMessageTexts);
  const holding: Holding = held.get(communityIdHex) ?? { texts: new MessageTexts(communityIdHex), users: 0 };
  held.set(communityIdHex, holding);
  clearTimeout(holding.closing);
  holding.users++;
  const unsubscribe = holding.texts.subscribe(listener);
  void holding.texts.update().catch(() => {}); // The next search tries again.
  let isHeld = true;
  return () => {
    if (!isHeld) return;
    isHeld = false;
    unsubscribe();
    if (--holding.users === 0) holding.closing = setTimeout(() => forget(communityIdHex, holding), LINGER_MS);
  };
}

function forget(communityIdHex: CommunityId, holding: Holding): void {
  clearTimeout(holding.closing);
  holding.texts.close();
  if (held.get(communityIdHex) === holding) held.delete(communityIdHex);
}

function forgetMessageTexts(): void {
  for (const [communityIdHex, holding] of held) forget(communityIdHex, holding);
}
