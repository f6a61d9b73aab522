import { MemberSheet } from '#src/chat/timeline/panels/members/member-sheet.tsx';
import { ReportDialog } from '#src/chat/timeline/panels/moderation/use-user-moderation.tsx';
import { DeleteMessagesDialog } from '#src/community/features/choosing/delete-messages-dialog.tsx';
import { DefinitionsDialog } from '#src/community/features/definitions/definitions-dialog.tsx';
import { DialogEditorDialog } from '#src/community/features/dialogs/dialog-editor-dialog.tsx';
import { MessageTagsDialog } from '#src/community/features/dialogs/message-tags-dialog.tsx';
import { MessageTopicsDialog } from '#src/community/features/topics/message-topics-dialog.tsx';
import { PlaceMessagesDialog } from '#src/community/features/topics/place-messages-dialog.tsx';
import { TopicEditorDialog } from '#src/community/features/topics/topic-editor-dialog.tsx';
import { InviteDialog } from '#src/community/moderation/invites/invite-dialog.tsx';
import { CommunityDiscoverDialog } from '#src/community/moderation/listings/community-discover-dialog.tsx';
import { ShareToDiscoverDialog } from '#src/community/moderation/listings/share-to-discover-dialog.tsx';
import { TimeoutDialog } from '#src/community/moderation/time-outs/timeout-dialog.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import type { PageDialog } from '#src/community/view/page-dialogs.ts';
import { CreateEventDialog } from '../calendar/create-event-part.ts';
import { AddChannelMembersDialog } from '../channels/add-channel-members-dialog.tsx';
import { CategoryNameDialog, DeleteCategoryDialog } from '../channels/category-dialog.tsx';
import { DeleteChannelDialog, RenameChannelDialog } from '../channels/channel-dialog.tsx';
import { ChannelPermissionsEditor } from '../channels/channel-permissions-editor.tsx';
import { NewChannelDialog } from '../channels/new-channel-dialog.tsx';
import { MemberColumn } from '../members/member-column.tsx';
import { BanDialog, KickDialog, NicknameDialog } from './member-dialogs.tsx';
import { RotateKeys } from './rotate-keys.tsx';

export interface PageDialogsProps {
  readonly dialog: PageDialog;
  readonly onClose: () => void;
}

/** Renders the requested dialog. */
export function PageDialogs({ dialog, onClose }: PageDialogsProps) {
  switch (dialog.kind) {
    case 'ban':
      return <BanDialog {...dialog} onClose={onClose} />;
    case 'kick':
      return <KickDialog {...dialog} onClose={onClose} />;
    case 'nickname':
      return <NicknameDialog {...dialog} onClose={onClose} />;
    case 'timeout':
      return <TimeoutDialog {...dialog} onClose={onClose} />;
    case 'report':
      return <ReportDialog {...dialog} onClose={onClose} />;
    case 'rotateKeys':
      return <RotateKeys onClose={onClose} />;
    case 'invite':
      return <InviteDialog onClose={onClose} />;
    case 'boost':
      return <CommunityDiscoverDialog onClose={onClose} />;
    case 'shareToDiscover':
      return <ShareCommunity onClose={onClose} />;
    case 'members':
      return (
        <MemberSheet onClose={onClose}>
          <MemberColumn onClose={onClose} />
        </MemberSheet>
      );
    case 'newChannel':
      return <NewChannelDialog {...dialog} onClose={onClose} />;
    case 'renameChannel':
      return <RenameChannelDialog {...dialog} onClose={onClose} />;
    case 'deleteChannel':
      return <DeleteChannelDialog {...dialog} onClose={onClose} />;
    case 'nameCategory':
      return <CategoryNameDialog {...dialog} onClose={onClose} />;
    case 'deleteCategory':
      return <DeleteCategoryDialog {...dialog} onClose={onClose} />;
    case 'permissions':
      return <ChannelPermissionsEditor {...dialog} onClose={onClose} />;
    case 'addChannelMembers':
      return <AddChannelMembersDialog {...dialog} onClose={onClose} />;
    case 'topic':
      return <TopicEditorDialog {...dialog} onClose={onClose} />;
    case 'placeMessages':
      return <PlaceMessagesDialog {...dialog} onClose={onClose} />;
    case 'deleteMessages':
      return <DeleteMessagesDialog {...dialog} onClose={onClose} />;
    case 'messageTopics':
      return <MessageTopicsDialog {...dialog} onClose={onClose} />;
    case 'messageTags':
      return <MessageTagsDialog {...dialog} onClose={onClose} />;
    case 'editDialog':
      return <DialogEditorDialog {...dialog} onClose={onClose} />;
    case 'definitions':
      return <DefinitionsDialog onClose={onClose} />;
    case 'event':
      return <CreateEventDialog {...dialog} open onOpenChange={onClose} />;
  }
}

const ShareCommunity = ({ onClose }: { readonly onClose: () => void }) => (
  <ShareToDiscoverDialog communityId={useCommunityPage().communityId} onClose={onClose} />
);
