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

/** Shows the members in a sheet over the conversation if there is no room beside it. */
export function MemberSheet({ children, onClose }: MemberSheetProps) {
  const { formatMessage } = useAppIntl();
  useCover();
  // A mention is inserted into the composer, which the sheet covers.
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
