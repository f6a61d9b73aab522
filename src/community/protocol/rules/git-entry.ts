import { isRecord } from '#src/core/shapes.ts';

/** Under this key the `custom` part of a channel's metadata holds its git repositories. */
export const GIT_ATTACHMENT_KEY = 'sarvik.git';

/** Whether the channel has any, or had. What they are tells `channel-git.ts`, which comes later than the channels. */
export function hasGitRepositories({ custom }: { readonly custom?: unknown }): boolean {
  const entry = isRecord(custom) && custom[GIT_ATTACHMENT_KEY];
  return isRecord(entry) && Array.isArray(entry.repositories) && entry.repositories.length > 0;
}
