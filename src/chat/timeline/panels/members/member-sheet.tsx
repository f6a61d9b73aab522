import type { ReactNode } from 'react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useCover } from '#src/shell/gestures/covers.ts';
import { Drawer, DrawerContent } from '#src/shell/ui/overlays/drawer.tsx';
import { useMentionListener } from '#src/shell/ui/people/mention-listeners.ts';
import { ProfileCardProvider } from '#src/shell/ui/people/profile-preview-card.tsx';

const MEMBERS = messageDescriptor({ id: 'memberList.members', defaultMessage: 'Members' });

export interface MemberSheetProps {
  readonly onClose: () => void;
  /** A `MemberList`. */
  readonly children: ReactNode;
}

/** The members over the conversation, where there is no room beside it. */
export function MemberSheet({ children, onClose }: MemberSheetProps) {
  const { formatMessage } = useAppIntl();
  useCover();
  // What is written next stands below the sheet.
  useMentionListener(() => {
    onClose();
    return false;
  });
  return (
    <Drawer open onOpenChange={(open) => !open && onClose()}>
      <DrawerContent title={formatMessage(MEMBERS)} className="flex h-[85dvh] flex-col">
        <ProfileCardProvider>{children}</ProfileCardProvider>
      </DrawerContent>
    </Drawer>
  );
}
