// What people have written but not sent, for each chat. It outlives leaving the chat and reloading the page. Each tab keeps
// its own; a new one begins with what was written last.
import { deviceMs } from '#src/core/clock.ts';
import { getActivePubkey } from '#src/core/config/active-account.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { DRAFT_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { draftTabLock } from '#src/core/names/locks.ts';
import { ifTabLockIsFree } from '#src/core/publish/tab-locks.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { draftTab } from './draft-tab.ts';

type Attachment = readonly [url: string, entries: readonly (readonly [name: string, value: string])[]];

export interface ComposerDraft {
  /** As the composer holds it: mentions are references, custom emoji shortcodes. */
  readonly content: string;
  readonly attachments: readonly Attachment[];
}

interface StoredDraft extends ComposerDraft {
  /** Accounts share the chats of a device, but not what they write. Absent when nobody was signed in. */
  readonly author?: string;
  /** When it was written, by the device's clock. Older builds had one draft for all tabs, and did not say. */
  readonly writtenMs?: number;
}

const EMPTY_DRAFT: ComposerDraft = { content: '', attachments: [] };

export const composerDrafts = new KvPrefixMap<StoredDraft>({ prefix: DRAFT_PREFIX });

/** Begins the drafts of chats without a relay of their own, as devices have them. */
const NO_RELAY = 'dm';

/** Begins the id of a chat that leaves nothing on the device. Its drafts last as long as the page. */
export const PASSING_CHAT = 'passing ';

export const isPassing = (key: string): boolean => key.startsWith(`${NO_RELAY}:${PASSING_CHAT}`);
const passingDrafts = new Map<string, ComposerDraft>();

/** Names a composer: two of one chat, such as the channel's and a thread's, have different scopes. */
export const composerKeyOf = (relayUrl: string | undefined, groupId: string, draftScope?: string): string =>
  [relayUrl ?? NO_RELAY, groupId, ...(draftScope ? [draftScope] : [])].join(':');

/** Before the name of the tab that has written a draft. */
const TAB = '#';

const placeOf = (key: string): string => `${key}@${getActivePubkey()}`;
const ownIdOf = (key: string): string => placeOf(key) + TAB + draftTab();

/** Whose draft each composer of this page goes on with: its own from the first change on. */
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

/** Of the active account, in whichever tab they were written. */
function draftsOf(key: string): string[] {
  const place = placeOf(key);
  const self = getActivePubkey();
  const isOwn = (id: string) => id === key && (composerDrafts.get(id)?.author ?? self) === self;
  return composerDrafts.ids().filter((id) => id === place || id.startsWith(place + TAB) || isOwn(id));
}

const writtenMsOf = (id: string): number => composerDrafts.get(id)?.writtenMs ?? 0;

/** The draft of the account that is active; what another one has written stays out of sight. */
export function readComposerDraft(key: string): ComposerDraft {
  const draft: unknown = isPassing(key) ? passingDrafts.get(key) : composerDrafts.get(shownIdOf(key));
  if (typeof draft !== 'object' || draft === null) return EMPTY_DRAFT;
  const { attachments, content } = draft as Partial<Record<keyof StoredDraft, unknown>>;
  return {
    content: typeof content === 'string' ? content : '',
    attachments: Array.isArray(attachments) ? (attachments as Attachment[]) : [],
  };
}

/** Resolves when the draft can be read as the device has it: another tab may just have sent it. */
export async function draftReady(key: string): Promise<void> {
  await composerDrafts.ready();
  await composerDrafts.latest(shownIdOf(key));
}

/** The text box and the files beside it each keep their part. */
export function saveComposerDraft(key: string, change: Partial<ComposerDraft>): void {
  const author = getActivePubkey();
  const draft = { ...readComposerDraft(key), ...change };
  if (isPassing(key)) return void passingDrafts.set(key, draft);
  const [shown, own] = [shownIdOf(key), ownIdOf(key)];
  shownIds.set(own, own);
  if (draft.content.trim() || draft.attachments.length > 0) {
    composerDrafts.set(own, { ...draft, ...(author && { author }), writtenMs: deviceMs() });
  } else if (composerDrafts.get(own)) {
    composerDrafts.delete(own);
  }
  if (shown !== own) void takeOver(shown, placeOf(key) + TAB);
}

/** What a closed tab has left goes on here. One that is open keeps its own. */
async function takeOver(id: string, ofTabs: string): Promise<void> {
  const drop = async () => composerDrafts.delete(id);
  await (id.startsWith(ofTabs) ? ifTabLockIsFree(draftTabLock(id.slice(ofTabs.length)), drop) : drop());
}

/** It stands in no tab's text box any more. */
export function forgetSentText(key: string, sent: string): void {
  if (readComposerDraft(key).content === sent) saveComposerDraft(key, { content: '' });
  for (const id of sent ? draftsOf(key) : []) if (composerDrafts.get(id)?.content === sent) composerDrafts.delete(id);
}

export function resetComposerDrafts(): void {
  shownIds.clear();
  passingDrafts.clear();
  composerDrafts.reset();
}

/** Composers on the screen, by their key. */
const composers = new Map<string, (text: string) => void>();

/** Registers the composer that texts come back to, for as long as it is there. */
export function listenForReturns(key: string, onReturn: (text: string) => void): Release {
  composers.set(key, onReturn);
  return () => {
    if (composers.get(key) === onReturn) composers.delete(key);
  };
}

/** A text that could not be sent goes back to where it was written, also when its composer has been left. */
export function returnText(key: string, text: string): void {
  const composer = composers.get(key);
  if (composer) composer(text);
  else if (!readComposerDraft(key).content) saveComposerDraft(key, { content: text });
}
