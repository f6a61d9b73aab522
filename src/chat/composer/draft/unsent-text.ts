import { composerDrafts, composerKeyOf, readComposerDraft } from './composer-drafts.ts';

/** What the active account has written in a chat and in its threads, and not sent. */
export function unsentTextOf(groupId: string): string {
  const chat = composerKeyOf(undefined, groupId);
  const composers = composerDrafts.ids().map((id) => id.split(/[@#]/, 1)[0]!);
  const texts = [...new Set(composers)]
    .filter((key) => key === chat || key.startsWith(`${chat}:`))
    .map((key) => readComposerDraft(key).content.trim());
  return texts.filter(Boolean).join('\n\n');
}
