import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import { republishEvent } from '#src/core/publish/publish-event.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { changeList, evenIfQueued } from '../own/change-list.ts';
import { PROFILE_KIND, profileTags } from '../own/profile-tags.ts';
import type { ListAccess } from '../own/read-list.ts';

const UNCONFIRMED = {
  id: 'changeProfile.unconfirmed',
  defaultMessage: "None of your relays could show your current profile, so it wasn't changed.",
};

export interface ProfileParts {
  /** The JSON object, including fields of other apps. */
  readonly content: Readonly<Record<string, unknown>>;
  readonly tags: readonly (readonly string[])[];
}

interface ProfileChange {
  /**
   * Returns `undefined` to leave the profile unchanged. Unreadable content is passed as an empty object; `event` shows
   * whether a profile exists.
   */
  readonly edit: (newest: ProfileParts, event: Rumor | undefined) => ProfileParts | undefined;
  /** Called when the new edition is safely stored. */
  readonly onKept: (event: NostrEvent) => void;
}

/**
 * Changes the newest profile on the account's relays, and only if they have sent it. Rejects with a
 * `PublishQueuedError` when none of them has accepted the change yet.
 */
export async function changeProfile(access: ListAccess, { edit, onKept }: ProfileChange): Promise<void> {
  const change = changeList(access, {
    kind: PROFILE_KIND,
    unconfirmed: UNCONFIRMED,
    edit: ({ newest }) => {
      const content = parseJsonObject(newest?.content ?? '') ?? {};
      const parts = edit({ content, tags: newest?.tags ?? [] }, newest);
      if (!parts) return undefined;
      const edited = JSON.stringify(parts.content);
      return { tags: parts.tags, content: edited, privateTags: profileTags(edited) };
    },
    keep: onKept,
  });
  const event = await evenIfQueued(change);
  if (!event) return;
  // Others may look up profiles on other relays than the account's own.
  const sending = republishEvent(access, { event });
  // A single refusal doesn't matter. If no relay accepts the profile, the error of `change` explains why.
  await Promise.any([change, sending]).catch(() => change);
}
