// An in-memory index of a community's messages during searches. The store has no text index: scanning a hundred
// thousand messages there takes seconds, and here a few milliseconds.
import { nowSeconds } from '#src/core/clock.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { preparedTextsKey } from '#src/core/names/text-page-keys.ts';
import { Listeners } from '#src/core/listeners.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';
import { communityStore } from './community-store.ts';
import { type MessageText, NEVER_CURRENT, readTextPage, type TextPage, type TextSpan } from './text-pages.ts';
import { ALL_TIME_SECS, QUARTERS, textRemovals } from './text-removals.ts';

/**
 * In events. Smaller pages would mean more reads. With larger ones, each search would have to read more of the latest
 * messages again.
 */
const MAX_PAGE = 2000;
/** With fewer events, a search reads them all before the user has typed the first word. */
const MIN_PREPARED = 5000;
/** Number of concurrent reads. */
const PAGES_AT_ONCE = 4;

export interface MessageTextsState {
  /** Changes whenever there are more messages to search, and differs between communities. */
  readonly revision: number;
  /** Whether all stored messages can be searched. */
  readonly isComplete: boolean;
}

const NO_TEXTS: readonly MessageText[] = [];
let revisions = 0;

export class MessageTexts {
  readonly #communityIdHex: CommunityId;
  readonly #changes = new Listeners();
  /** By time span. Long spans are divided into quarters, which contain the texts. */
  readonly #pages = new Map<string, TextPage>();
  /** Shares one string per author and channel id between all pages. */
  readonly #names = new Map<string, string>();
  #newestFirst: readonly MessageText[] | undefined;
  #update: Promise<void> | undefined;
  #hasNews = false;
  #isClosed = false;
  #state: MessageTextsState = { revision: ++revisions, isComplete: false };
  readonly #stopListening: Release;

  constructor(communityIdHex: CommunityId) {
    this.#communityIdHex = communityIdHex;
    this.#stopListening = textRemovals.subscribe((changed, removed) => {
      if (changed === communityIdHex) this.#forget(new Set(removed.map(({ id }) => id)));
    });
  }

  /** The same object until there is more to search. */
  get state(): MessageTextsState {
    return this.#state;
  }

  readonly subscribe = (listener: () => void): Release => this.#changes.subscribe(listener);

  /** Loads what has changed since. */
  readonly update = (): Promise<void> => {
    this.#hasNews = true;
    return (this.#update ??= this.#readNews().finally(() => {
      this.#update = undefined;
    }));
  };

  /** Newest first. */
  find(fits: (message: MessageText) => boolean, limit: number): string[] {
    this.#newestFirst ??= withEdits([...this.#pages.values()].flatMap(({ texts }) => texts));
    const [ids, nowSecs]: [string[], number] = [[], nowSeconds()];
    for (const message of this.#newestFirst) {
      if (ids.length >= limit) break;
      if ((message.expiresAt ?? Infinity) > nowSecs && fits(message)) ids.push(message.id);
    }
    return ids;
  }

  close(): void {
    this.#isClosed = true;
    this.#stopListening();
  }

  async #readNews(): Promise<void> {
    while (this.#hasNews && !this.#isClosed) {
      this.#hasNews = false;
      await this.#readChanged();
    }
  }

  async #readChanged(): Promise<void> {
    const divided = new Map<string, TextPage>();
    const changed = await this.#findChanged(0, ALL_TIME_SECS, divided);
    let reported = 0;
    for (let read = 0; read < changed.length && !this.#isClosed;) {
      const next = changed.slice(read, read + PAGES_AT_ONCE);
      await Promise.all(
        next.map(async (span) => this.#keep(nameOf(span), await readTextPage(this.#communityIdHex, span))),
      );
      read += next.length;
      // Updates the results after the first page, and then each time the number of messages has doubled.
      if (this.#state.isComplete || read < reported * 2) continue;
      reported = read;
      this.#notify();
    }
    if (this.#isClosed) return;
    // Stored last: after a failed read, the next one would otherwise find nothing changed. If there are further
    // changes, all spans are checked again.
    for (const [name, { count, texts }] of divided) {
      this.#pages.set(name, { count: this.#hasNews ? NEVER_CURRENT : count, texts });
    }
    this.#newestFirst = undefined;
    if (changed.length > 0 || !this.#state.isComplete) this.#notify(true);
  }

  /** The spans whose number of events has changed, newest first. Counting events in the store is fast. */
  async #findChanged(since: number, length: number, divided: Map<string, TextPage>): Promise<TextSpan[]> {
    const filter = { since, until: since + length - 1 };
    const { count } = await communityStore(this.#communityIdHex).count([filter]);
    const name = nameOf({ since, length });
    const known = this.#pages.get(name);
    if (count === (known?.count ?? 0)) return [];
    // Once divided, a span stays divided.
    if ((count <= MAX_PAGE || length === 1) && known?.texts !== NO_TEXTS) return [{ since, length, count }];
    divided.set(name, { count, texts: NO_TEXTS });
    const quarter = length / QUARTERS;
    const quarters = Array.from({ length: QUARTERS }, (_, at) => since + length - (at + 1) * quarter);
    return (await Promise.all(quarters.map((start) => this.#findChanged(start, quarter, divided)))).flat();
  }

  #keep(name: string, { count, texts: read }: TextPage): void {
    const texts = read.map((text) => ({
      ...text,
      author: this.#shared(text.author),
      channelId: this.#shared(text.channelId),
    }));
    this.#pages.set(name, { count, texts });
    this.#newestFirst = undefined;
  }

  #shared<Name extends string>(name: Name): Name {
    const known = this.#names.get(name) as Name | undefined;
    if (known === undefined) this.#names.set(name, name);
    return known ?? name;
  }

  #forget(ids: ReadonlySet<string>): void {
    for (const [name, { texts }] of this.#pages) {
      const left = texts === NO_TEXTS ? NO_TEXTS : texts.filter(({ id }) => !ids.has(id));
      // The number of events may be unchanged, because others were added or emptied messages stay in the store. So the
      // page is always read again.
      if (left === NO_TEXTS || left.length < texts.length) this.#pages.set(name, { count: NEVER_CURRENT, texts: left });
    }
    this.#newestFirst = undefined;
    // A read in progress may have seen them.
    this.#hasNews = true;
    this.#notify();
  }

  #notify(isComplete = this.#state.isComplete): void {
    this.#state = { revision: ++revisions, isComplete };
    this.#changes.notify();
  }
}

const nameOf = ({ length, since }: Pick<TextSpan, 'since' | 'length'>): string => `${length} ${since}`;

/** Newest first, with edits applied. Anyone can write edits, but only those by the message's author count. */
function withEdits(texts: readonly MessageText[]): readonly MessageText[] {
  const edits = new Map<string, MessageText[]>();
  for (const text of texts) if (text.edits !== undefined) appendTo(edits, text.edits, text);
  const textOf = (message: MessageText): MessageText => {
    const authorEdits = edits.get(message.id)?.filter(({ author }) => author === message.author) ?? [];
    const last = authorEdits.toSorted((a, b) => b.createdAt - a.createdAt)[0];
    return last ? { ...message, text: last.text } : message;
  };
  return texts
    .filter(({ edits: edited }) => edited === undefined)
    .map((message) => (edits.has(message.id) && !message.isFixed ? textOf(message) : message))
    .sort((a, b) => b.createdAt - a.createdAt);
}

interface Holding {
  readonly texts: MessageTexts;
  users: number;
  closing?: ReturnType<typeof setTimeout> | undefined;
}

const held = new Map<CommunityId, Holding>();
/** Kept for a while, for users who return from a result to the search. */
const LINGER_MS = 300_000;

/** `undefined` if no search is open. */
export const messageTextsOf = (communityIdHex: CommunityId): MessageTexts | undefined =>
  held.get(communityIdHex)?.texts;

/** Keeps the index of a community in memory until shortly after the search, and notifies about changes. */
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

/** Creates missing pages of a long history in advance, so that the first search is fast. Keeps nothing in memory. */
export async function prepareMessageTexts(communityIdHex: CommunityId): Promise<void> {
  const { kv } = getLocalDb();
  const key = preparedTextsKey(communityIdHex);
  const [{ count }, prepared] = await Promise.all([communityStore(communityIdHex).count([{}]), kv.get(key)]);
  if (held.has(communityIdHex) || count < Number(prepared ?? 0) + MIN_PREPARED) return;
  const texts = new MessageTexts(communityIdHex);
  const release = registerExitReset('message texts ahead', () => texts.close());
  try {
    await texts.update();
    if (texts.state.isComplete) await kv.set(key, count);
  } finally {
    release();
    texts.close();
  }
}

function forget(communityIdHex: CommunityId, holding: Holding): void {
  clearTimeout(holding.closing);
  holding.texts.close();
  if (held.get(communityIdHex) === holding) held.delete(communityIdHex);
}

function forgetMessageTexts(): void {
  for (const [communityIdHex, holding] of held) forget(communityIdHex, holding);
}
