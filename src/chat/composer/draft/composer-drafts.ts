// Unsent texts for each chat. They outlive leaving the chat and reloading the page. Each tab has its own drafts; a new
// tab starts with the most recent ones.
import { deviceMs } from '#src/core/clock.ts';
import { getActivePubkey } from '#src/core/config/active-account.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { DRAFT_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { draftTabLock } from '#src/core/names/locks.ts';
import { isRecord } from '#src/core/shapes.ts';
import { ifTabLockIsFree } from '#src/core/publish/tab-locks.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import type { PollDraft } from '../polls/poll-draft.ts';
import { draftTab } from './draft-tab.ts';

type Attachment = readonly [url: string, entries: readonly (readonly [name: string, value: string])[]];

export interface ComposerDraft {
  /** The canonical text: mentions are references, custom emoji are shortcodes. */
  readonly content: string;
  readonly attachments: readonly Attachment[];
  /** A poll that was begun, whose question is the text. */
  readonly poll?: Omit<PollDraft, 'isPublishing'> | undefined;
}

interface StoredDraft extends ComposerDraft {
  /**
   * The account that wrote the draft. Accounts share the chats of a device but not their drafts. Undefined if nobody
   * was signed in.
   */
  readonly author?: string;
  /** In milliseconds, by the device's clock. Undefined in drafts of older builds, which had one draft for all tabs. */
  readonly writtenMs?: number;
}

const EMPTY_DRAFT: ComposerDraft = { content: '', attachments: [] };

export const composerDrafts = new KvPrefixMap<StoredDraft>({ prefix: DRAFT_PREFIX });

/** The first part of keys for chats without a relay of their own. It is stored on devices and can't change. */
const NO_RELAY = 'dm';

/** The prefix of ids of chats that store nothing on the device. Their drafts last as long as the page. */
export const PASSING_CHAT = 'passing ';

export const isPassing = (key: string): boolean => key.startsWith(`${NO_RELAY}:${PASSING_CHAT}`);
const passingDrafts = new Map<string, ComposerDraft>();

/** Identifies a composer. Composers of the same chat, such as the channel's and a thread's, have different scopes. */
export const composerKeyOf = (relayUrl: RelayUrl | undefined, groupId: string, draftScope?: string): string =>
  [relayUrl ?? NO_RELAY, groupId, ...(draftScope ? [draftScope] : [])].join(':');

/** Separates the id of the tab that has written a draft. */
const TAB = '#';

const placeOf = (key: string): string => `${key}@${getActivePubkey()}`;
const ownIdOf = (key: string): string => placeOf(key) + TAB + draftTab();

/** The id of the draft that each composer of this page shows. From the first change on, that is the composer's own. */
const shownIds = new Map<string, string>();

function shownIdOf(key: string): string {
  const own = ownIdOf(key);
  const known = shownIds.get(own);
  if (known !== undefined || !composerDrafts.warmed) return known ?? own;
  const [latest = own] = draftsOf(key).toSorted((a, b) => writtenMsOf(b) - writtenMsOf(a));
  const shown = composerDrafts.get(own) ? own : latest;
  shownIds.set(own, shown);
  return shown;
}

/** Drafts of the active account, from all tabs. */
function draftsOf(key: string): string[] {
  const place = placeOf(key);
  const self = getActivePubkey();
  const isOwn = (id: string) => id === key && (composerDrafts.get(id)?.author ?? self) === self;
  return composerDrafts.ids().filter((id) => id === place || id.startsWith(place + TAB) || isOwn(id));
}

const writtenMsOf = (id: string): number => composerDrafts.get(id)?.writtenMs ?? 0;

/** The active account's draft. Those of other accounts stay hidden. */
export function readComposerDraft(key: string): ComposerDraft {
  const draft: unknown = isPassing(key) ? passingDrafts.get(key) : composerDrafts.get(shownIdOf(key));
  if (typeof draft !== 'object' || draft === null) return EMPTY_DRAFT;
  const { attachments, content, poll } = draft as Partial<Record<keyof StoredDraft, unknown>>;
  return {
    ...(isRecord(poll) && Array.isArray(poll.options) && { poll: poll as unknown as PollDraft }),
    content: typeof content === 'string' ? content : '',
    attachments: Array.isArray(attachments) ? (attachments as Attachment[]) : [],
  };
}

/** Stored instead of the URL of a file that can't outlive the page. */
export const GOES_WITH_PAGE = '';

export const hasLastingFiles = (key: string): boolean =>
  readComposerDraft(key).attachments.some(([url]) => url !== GOES_WITH_PAGE);

/** Resolves when the draft is up to date with the device, because another tab may just have sent it. */
export async function draftReady(key: string): Promise<void> {
  await composerDrafts.ready();
  await composerDrafts.latest(shownIdOf(key));
}

/** The text box and the attachments each update their own part. */
export function saveComposerDraft(key: string, change: Partial<ComposerDraft>): void {
  const author = getActivePubkey();
  const draft = { ...readComposerDraft(key), ...change };
  if (isPassing(key)) return void passingDrafts.set(key, draft);
  const [shown, own] = [shownIdOf(key), ownIdOf(key)];
  shownIds.set(own, own);
  if (draft.content.trim() || draft.attachments.length > 0 || draft.poll) {
    composerDrafts.set(own, { ...draft, ...(author && { author }), writtenMs: deviceMs() });
  } else if (composerDrafts.get(own)) {
    composerDrafts.delete(own);
  }
  if (shown !== own) void takeOver(shown, placeOf(key) + TAB);
}

/** Deletes the draft of a closed tab after this one has adopted it. An open tab keeps its own. */
async function takeOver(id: string, ofTabs: string): Promise<void> {
  const drop = async () => composerDrafts.delete(id);
  await (id.startsWith(ofTabs) ? ifTabLockIsFree(draftTabLock(id.slice(ofTabs.length)), drop) : drop());
}

/** Removes a sent text from the drafts of all tabs. */
export function forgetSentText(key: string, sent: string): void {
  if (readComposerDraft(key).content === sent) saveComposerDraft(key, { content: '' });
  for (const id of sent ? draftsOf(key) : []) if (composerDrafts.get(id)?.content === sent) composerDrafts.delete(id);
}

export function resetComposerDrafts(): void {
  shownIds.clear();
  passingDrafts.clear();
  composerDrafts.reset();
}

/** Mounted composers, by key. */
const composers = new Map<string, (text: string) => void>();

/** Registers a mounted composer to receive texts that couldn't be sent. */
export function listenForReturns(key: string, onReturn: (text: string) => void): Release {
  composers.set(key, onReturn);
  return () => {
    if (composers.get(key) === onReturn) composers.delete(key);
  };
}

/** Returns a text that couldn't be sent to its composer, or to the draft if the composer is no longer mounted. */
export function returnText(key: string, text: string): void {
  const composer = composers.get(key);
  if (composer) composer(text);
  else if (!readComposerDraft(key).content) saveComposerDraft(key, { content: text });
}
