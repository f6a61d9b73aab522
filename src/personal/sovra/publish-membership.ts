import type { ListAccess } from '#src/accounts/lists/own/read-list.ts';
import { changeProfile, type ProfileParts } from '#src/accounts/lists/profile/change-profile.ts';
import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { profileImetaTags, tagsWithoutImeta } from '#src/core/profiles/imeta.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { ProfileImage } from '#src/media/upload/use-upload-file.ts';
import type { ProfileContent } from './membership.ts';

export const SOVRA_CANCELLED = { id: 'sovraSettings.cancelledTitle', defaultMessage: 'Sovra cancelled' };

const MESSAGES = messageDescriptorMap({
  noProfile: {
    id: 'useSovra.noProfile',
    defaultMessage: "Couldn't load your profile. Set your name in Profile first, or try again.",
  },
  badProfile: {
    id: 'useSovra.badProfile',
    defaultMessage: "Your profile couldn't be read, so it was left alone.",
  },
});

export interface MembershipChange {
  /** Returns undefined if there is no membership to change, because it was cancelled elsewhere. */
  readonly edit: (content: ProfileContent) => ProfileContent | undefined;
  /** A new profile picture, published with the change. */
  readonly picture?: ProfileImage | undefined;
}

/** Changes only the membership in the newest profile. Never creates a profile, nor replaces one that it can't read. */
export async function publishMembership(
  access: ListAccess,
  { edit, picture }: MembershipChange,
  onKept: (event: NostrEvent) => void,
): Promise<void> {
  const change = changeProfile(access, {
    edit: ({ content, tags }, event) => {
      if (!event) throw new Error(translate(MESSAGES.noProfile));
      if (!parseJsonObject(event.content)) throw new Error(translate(MESSAGES.badProfile));
      const edited = edit(content);
      if (!edited) throw new Error(translate(SOVRA_CANCELLED));
      return picture ? withPicture({ content: edited, tags }, picture) : { content: edited, tags };
    },
    onKept,
  });
  await change.catch((error: unknown) => {
    // The event is signed and will be sent to the relays.
    if (!isPublishQueuedError(error)) throw error;
  });
}

function withPicture({ content, tags }: ProfileParts, { imeta, url }: ProfileImage): ProfileParts {
  const { banner } = content;
  const images = { picture: url, ...(typeof banner === 'string' && { banner }) };
  return {
    content: { ...content, picture: url },
    tags: [...tagsWithoutImeta(tags, new Set(['picture'])), ...profileImetaTags(images, [imeta, ...tags])],
  };
}
