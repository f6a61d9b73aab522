// What people have written but not sent, for each chat. It outlives leaving the chat and reloading the page.
import { getActivePubkey } from '#src/core/config/active-account.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { DRAFT_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';

type Attachment = readonly [url: string, entries: readonly (readonly [name: string, value: string])[]];

export interface ComposerDraft {
  /** As the composer holds it: mentions are references, custom emoji shortcodes. */
  readonly content: string;
  readonly attachments: readonly Attachment[];
}

interface StoredDraft extends ComposerDraft {
  /** Accounts share the chats of a device, but not what they write. Absent when nobody was signed in. */
  readonly author?: string;
}

const EMPTY_DRAFT: ComposerDraft = { content: '', attachments: [] };

export const composerDrafts = new KvPrefixMap<StoredDraft>({ prefix: DRAFT_PREFIX });

/** Names a composer: two of one chat, such as the channel's and a thread's, have different scopes. */
export const composerKeyOf = (relayUrl: string, groupId: string, draftScope?: string): string =>
  [relayUrl, groupId, ...(draftScope ? [draftScope] : [])].join(':');

/** Where the active account's draft lies: beside that of another account, if there is or may be one. */
function placeOf(key: string): string {
  const self = getActivePubkey();
  const beside = `${key}@${self}`;
  const isTaken = !composerDrafts.warmed || (composerDrafts.get(key)?.author ?? self) !== self;
  return isTaken || composerDrafts.get(beside) ? beside : key;
}

/** The draft of the account that is active; what another one has written stays out of sight. */
export function readComposerDraft(key: string): ComposerDraft {
  const draft: unknown = composerDrafts.get(placeOf(key));
  if (typeof draft !== 'object' || draft === null) return EMPTY_DRAFT;
  const { attachments, content } = draft as Partial<Record<keyof StoredDraft, unknown>>;
  return {
    content: typeof content === 'string' ? content : '',
    attachments: Array.isArray(attachments) ? (attachments as Attachment[]) : [],
  };
}

/** Resolves when the draft can be read as the device has it: another tab may have sent it since this one was opened. */
export async function draftReady(key: string): Promise<void> {
  await composerDrafts.ready();
  const place = placeOf(key);
  const draft = composerDrafts.get(place);
  // Somebody may write on meanwhile.
  if (draft && !(await composerDrafts.isStored(place)) && composerDrafts.get(place) === draft) {
    composerDrafts.delete(place);
  }
}

/** The text box and the files beside it each keep their part. */
export function saveComposerDraft(key: string, change: Partial<ComposerDraft>): void {
  const author = getActivePubkey();
  const draft = { ...readComposerDraft(key), ...change };
  const place = placeOf(key);
  if (draft.content.trim() || draft.attachments.length > 0) {
    composerDrafts.set(place, { ...draft, ...(author && { author }) });
  } else {
    composerDrafts.delete(place);
  }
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
