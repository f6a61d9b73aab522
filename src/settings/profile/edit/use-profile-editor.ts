import { replaceEqualDeep, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react';
import { useListAccess } from '#src/accounts/lists/own/use-list-access.ts';
import type { PaymentTarget } from '#src/accounts/lists/payments/payment-targets.ts';
import { usePaymentTargets, usePublishPaymentTargets } from '#src/accounts/lists/payments/use-payment-targets.ts';
import { changeProfile } from '#src/accounts/lists/profile/change-profile.ts';
import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import { useCurrentUserProfile } from '#src/core/profiles/use-author.ts';
import { seedAuthorProfile } from '#src/core/profiles/profile-sync.ts';
import { useMediaPolicy } from '#src/core/media/use-media-policy.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { ProfileImage } from '#src/media/upload/use-upload-file.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { Autosave } from './autosave.ts';
import {
  isNip05Wrong,
  mergeProfileContent,
  readProfileForm,
  type ProfileFormValues,
  type ProfileKey,
} from './profile-form.ts';
import { isPaymentWrong } from './payment-targets-editor.tsx';
import { describeImages, editionTags } from './profile-image-tags.ts';
import type { ImageField } from './use-picked-image.tsx';

const MESSAGES = messageDescriptorMap({
  loggedOut: {
    id: 'profileSettings.loggedOut',
    defaultMessage: 'You must be logged in to update your profile.',
  },
  saveFailed: { id: 'profileSettings.saveFailed', defaultMessage: 'Failed to save profile.' },
});

export interface EditorValues extends ProfileFormValues {
  /** How the user can be paid: one address per type, which may still be empty. */
  readonly payments: readonly PaymentTarget[];
}

interface EditSession {
  /** The newest version published from here. */
  published?: { readonly id: string; readonly keys: readonly ProfileKey[] };
  /** Descriptions of images that were chosen here, newest first. */
  readonly imageTags: string[][];
  /** Images that can't be loaded are only tried once. */
  readonly seenImages: Set<string>;
}

/** The profile editor of the signed-in account. Every change is published automatically. */
export function useProfileEditor() {
  const access = useListAccess();
  const queryClient = useQueryClient();
  const { event } = useCurrentUserProfile();
  const { targets, isLoading: arePaymentsLoading } = usePaymentTargets(access?.user.pubkey);
  const { mutateAsync: publishPayments } = usePublishPaymentTargets();
  const [autosave] = useState(
    () => new Autosave<EditorValues>({ ...readProfileForm(event?.content ?? ''), payments: targets }),
  );
  const { values, status } = useSyncExternalStore(autosave.subscribe, autosave.getState);
  const policy = useMediaPolicy();
  const [session] = useState<EditSession>(() => ({ imageTags: [], seenImages: new Set() }));

  useEffect(() => {
    if (!event) return;
    // The form already shows the values that were saved here, possibly with rows that the user has only started.
    const own: readonly string[] = event.id === session.published?.id ? session.published.keys : [];
    const entries = Object.entries(readProfileForm(event.content)).filter(([key]) => !own.includes(key));
    autosave.load(Object.fromEntries(entries));
  }, [autosave, event, session]);
  useEffect(() => {
    const begun = autosave.getState().values.payments.filter(({ authority }) => !authority.trim());
    autosave.load({
      payments: [...targets, ...begun.filter(({ type }) => !targets.some((target) => target.type === type))],
    });
  }, [autosave, targets]);

  const save = useEffectEvent(
    async (next: EditorValues, keys: readonly (keyof EditorValues)[], before: EditorValues) => {
      if (!access) throw new Error(translate(MESSAGES.loggedOut));
      if (keys.includes('payments')) await publishPayments({ targets: next.payments, seen: before.payments });
      const profileKeys = keys.filter((key): key is ProfileKey => key !== 'payments');
      if (profileKeys.length === 0) return;
      const urls = [next.picture, next.banner].filter((url) => url && !session.seenImages.has(url));
      for (const url of urls) session.seenImages.add(url);
      session.imageTags.push(...(await describeImages(urls, [...session.imageTags, ...(event?.tags ?? [])], policy)));
      await changeProfile(access, {
        edit: ({ content, tags }) => {
          const edited = mergeProfileContent(content, { values: next, keys: profileKeys, seenFields: before.fields });
          if (replaceEqualDeep(content, edited) === content) return undefined;
          return { content: edited, tags: editionTags({ content, tags }, edited, session.imageTags) };
        },
        onKept: (edition) => {
          session.published = { id: edition.id, keys: profileKeys };
          seedAuthorProfile(queryClient, access.user.pubkey, edition);
        },
      });
    },
  );
  useEffect(
    () =>
      autosave.start({
        wrongKeys: ({ nip05, payments }) => [
          ...(isNip05Wrong(nip05) ? (['nip05'] as const) : []),
          ...(payments.some(isPaymentWrong) ? (['payments'] as const) : []),
        ],
        save: (...change) => save(...change),
        onFailure: showFailure,
      }),
    [autosave],
  );
  const setImage = (field: ImageField, { url, imeta }: ProfileImage) => {
    session.imageTags.unshift(imeta);
    autosave.change({ [field]: url });
    void autosave.saveNow();
  };
  return { autosave, values, status, arePaymentsLoading, setImage };
}

function showFailure(error: unknown): void {
  // The event is signed, and the outbox sends it later.
  if (isPublishQueuedError(error)) return;
  toast({
    variant: 'destructive',
    title: translate(COMMON_MESSAGES.error),
    description: (error instanceof Error && error.message) || translate(MESSAGES.saveFailed),
  });
}
