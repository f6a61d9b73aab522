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
  /** The JSON object, with what other programs have put into it. */
  readonly content: Readonly<Record<string, unknown>>;
  readonly tags: readonly (readonly string[])[];
}

interface ProfileChange {
  /**
   * Nothing leaves the profile as it is. A content that can't be read is empty here; the event tells whether there is
   * one.
   */
  readonly edit: (newest: ProfileParts, event: Rumor | undefined) => ProfileParts | undefined;
  /** The new edition can't be lost any more. */
  readonly onKept: (event: NostrEvent) => void;
}

/**
 * Changes the newest profile that the account's relays have, never one that they could not show. A `PublishQueuedError`
 * says that none of them has taken it yet.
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
  // Others may look for people on more relays than the account's own.
  const sending = republishEvent(access, { event });
  // A relay that refuses says nothing about the others. Where none takes it, the change tells why.
  await Promise.any([change, sending]).catch(() => change);
}
