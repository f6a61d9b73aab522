import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Drawer, DrawerContent } from '#src/shell/ui/drawer.tsx';
import { MemberColumn } from './member-column.tsx';

const MEMBERS = messageDescriptor({ id: 'memberList.members', defaultMessage: 'Members' });

/** The members over the conversation, where there is no room beside it. */
export function MemberSheet({ onClose }: { readonly onClose: () => void }) {
  const { formatMessage } = useAppIntl();
  return (
    <Drawer open onOpenChange={(open) => !open && onClose()}>
      <DrawerContent title={formatMessage(MEMBERS)} className="flex h-[85dvh] flex-col">
        <MemberColumn onClose={onClose} />
      </DrawerContent>
    </Drawer>
  );
}
