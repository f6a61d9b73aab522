import { useState } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsDesktop } from '#src/shell/gestures/use-media-query.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { PaneResizeHandle } from '#src/shell/ui/panes/pane-resize-handle.tsx';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { MemberList } from '#src/chat/timeline/panels/members/member-list.tsx';
import type { MemberPresence } from '#src/chat/timeline/panels/members/plan-member-sections.ts';
import { useMembersVisible } from '#src/chat/timeline/panels/members/use-members-visible.ts';
import { useVelkDms } from '../data/use-velk-dms.ts';
import { useVelkPresence } from '../messages/use-velk-presence.ts';
import { tierOf } from './group-leaders.ts';
import { ServerIdentityDialog } from '../server/server-identity-dialog.tsx';
import type { GroupPageState } from './use-group-page.ts';

const NO_CONVERSATION = messageDescriptor({
  id: 'groupPage.dmFailed',
  defaultMessage: "Couldn't start the conversation",
});

export interface GroupMembersProps {
  readonly page: GroupPageState;
  /** Only needed if the list covers the conversation. */
  readonly onClose?: () => void;
}

/** The members of a group, as far as its relay reveals them. */
export function GroupMembers({ onClose, page }: GroupMembersProps) {
  const { leaders, me, memberRoles, members, relayUrl, server } = page;
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const isWorkspace = server === 'workspace';
  const states = useVelkPresence(isWorkspace ? relayUrl : undefined);
  const presence: MemberPresence = new Map(Object.entries(states).map(([pubkey, state]) => [pubkey as Pubkey, state]));
  const startConversation = useVelkDms(relayUrl);
  const [isNaming, setNaming] = useState(false);
  const message = async (pubkey: Pubkey) => {
    try {
      const groupId = await startConversation(pubkey);
      onClose?.();
      void navigate(buildRoutePath({ kind: 'nip29', relayUrl, groupId }));
    } catch (error) {
      toastFailure(formatMessage(NO_CONVERSATION), error);
    }
  };
  return (
    <>
      <MemberList
        admins={new Map([...leaders].map(([pubkey, roles]) => [pubkey, tierOf(roles)]))}
        members={members}
        memberRoles={memberRoles}
        currentUserPubkey={me}
        presence={isWorkspace ? presence : undefined}
        onMessage={isWorkspace && me ? (pubkey) => void message(pubkey) : undefined}
        onEditProfile={me && (() => setNaming(true))}
        onClose={onClose}
      />
      <ServerIdentityDialog relayUrl={relayUrl} open={isNaming} onOpenChange={setNaming} />
    </>
  );
}

/** The list of members next to the conversation. */
export function GroupMemberSide({ page }: Pick<GroupMembersProps, 'page'>) {
  const isVisible = useMembersVisible();
  if (!useIsDesktop() || !isVisible) return null;
  return (
    <div className="relative flex w-(--member-list-w,16.5rem) flex-none flex-col border-s border-line bg-background">
      <PaneResizeHandle pane="member" />
      <GroupMembers page={page} />
    </div>
  );
}
