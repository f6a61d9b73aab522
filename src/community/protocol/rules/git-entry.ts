import { isRecord } from '#src/core/shapes.ts';

/** The key in the `custom` part of a channel's metadata that holds its git repositories. */
export const GIT_ATTACHMENT_KEY = 'sarvik.git';

/** Whether the channel has or had any. Separate from `channel-git.ts`, which is loaded later than the channels. */
export function hasGitRepositories({ custom }: { readonly custom?: unknown }): boolean {
  const entry = isRecord(custom) && custom[GIT_ATTACHMENT_KEY];
  return isRecord(entry) && Array.isArray(entry.repositories) && entry.repositories.length > 0;
}
