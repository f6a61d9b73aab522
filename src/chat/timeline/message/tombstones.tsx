'use no memo';

import { Ban, EyeOff, type LucideIcon } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';

const MESSAGES = messageDescriptorMap({
  banned: { id: 'bannedUser.tombstone', defaultMessage: 'Removed: this account is unavailable in OSTREL' },
  hidden: { id: 'chatMessage.hiddenByYou', defaultMessage: 'A message you chose not to see' },
});

/** Replaces messages of a blocked account. */
export const BannedUserTombstone = () => <Tombstone icon={Ban} text="banned" />;

/** Replaces text that the user has blocked, where others reply to it or quote it. */
export const HiddenTombstone = () => <Tombstone icon={EyeOff} text="hidden" />;

function Tombstone({ icon: Icon, text }: { readonly icon: LucideIcon; readonly text: keyof typeof MESSAGES }) {
  const { formatMessage } = useAppIntl();
  return (
    <span className="inline-flex items-center gap-1.5 text-muted-foreground italic">
      <Icon aria-hidden className="size-3.5 flex-none stroke-2" />
      {formatMessage(MESSAGES[text])}
    </span>
  );
}
