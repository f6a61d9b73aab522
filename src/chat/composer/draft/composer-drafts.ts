// What people have written but not sent, for each chat. It outlives leaving the chat and reloading the page.
import { DRAFT_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';

type Attachment = readonly [url: string, entries: readonly (readonly [name: string, value: string])[]];

export interface ComposerDraft {
  /** As the composer holds it: mentions are references, custom emoji shortcodes. */
  readonly content: string;
  readonly attachments: readonly Attachment[];
}

export const EMPTY_DRAFT: ComposerDraft = { content: '', attachments: [] };

export const composerDrafts = new KvPrefixMap<Partial<ComposerDraft>>({ prefix: DRAFT_PREFIX });

/** Names a composer: two of one chat, such as the channel's and a thread's, have different scopes. */
export const composerKeyOf = (relayUrl: string, groupId: string, draftScope?: string): string =>
  [relayUrl, groupId, ...(draftScope ? [draftScope] : [])].join(':');

export function readComposerDraft(key: string): ComposerDraft {
  const draft: unknown = composerDrafts.get(key);
  if (typeof draft !== 'object' || draft === null) return EMPTY_DRAFT;
  const { attachments, content } = draft as Partial<Record<string, unknown>>;
  return {
    content: typeof content === 'string' ? content : '',
    attachments: Array.isArray(attachments) ? (attachments as Attachment[]) : [],
  };
}

export function saveComposerDraft(key: string, content: string, attachments: readonly Attachment[] = []): void {
  if (content.trim() || attachments.length > 0) composerDrafts.set(key, { content, attachments });
  else composerDrafts.delete(key);
}
