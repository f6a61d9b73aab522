import { composerDrafts, composerKeyOf, readComposerDraft } from './composer-drafts.ts';

/** The active account's unsent texts in a chat and its threads. */
export function unsentTextOf(groupId: string): string {
  const chat = composerKeyOf(undefined, groupId);
  const composers = composerDrafts.ids().map((id) => id.split(/[@#]/, 1)[0]!);
  const texts = [...new Set(composers)]
    .filter((key) => key === chat || key.startsWith(`${chat}:`))
    .map((key) => readComposerDraft(key).content.trim());
  return texts.filter(Boolean).join('\n\n');
}
