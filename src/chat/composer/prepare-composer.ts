import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { composerDrafts, composerKeyOf, readComposerDraft } from './draft/composer-drafts.ts';
import { findQuotedReferences } from './quoted-references.ts';

export const PollEditor = lazyPart('page', async () => (await import('./polls/poll-editor.tsx')).PollEditor);
export const WritingPreviews = lazyPart(
  'page',
  async () => (await import('./preview/writing-previews.tsx')).WritingPreviews,
);

/**
 * Loads a chat's draft, and the parts of the composer that show it. A composer that gets them after the first frame
 * grows, which would move the messages.
 */
export async function prepareComposer(groupId: string): Promise<void> {
  await composerDrafts.ready();
  const { content, poll } = readComposerDraft(composerKeyOf(undefined, groupId));
  await Promise.all([
    poll?.isOpen && PollEditor.whenLoaded(),
    findQuotedReferences(content).length > 0 && WritingPreviews.whenLoaded(),
  ]);
}
