import { Check, Lock, UserRoundPlus } from 'lucide-react';
import { useState } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ChromeDialogContent, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { RowBlocks } from '#src/shell/ui/row-blocks.tsx';
import { SearchField } from '#src/shell/ui/inputs/search-field.tsx';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#src/shell/ui/inputs/select.tsx';
import { profileMatchesQuery } from '#src/chat/composer/complete/profile-match.ts';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { listPrivateChannels } from '#src/community/admin/roles/access/plan-removal-rekey.ts';
import { useMemberProfilesOf } from '#src/community/moderation/members/use-member-rows.ts';
import { useRoleToggles } from '#src/community/moderation/roles/use-role-toggles.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import type { ChannelDialogProps } from './channel-dialog.tsx';
import { useChannelPanel } from './use-channel-panel.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'addChannelMembersDialog.title', defaultMessage: 'Add members to #{channelName}' },
  heading: {
    id: 'addChannelMembersDialog.heading',
    defaultMessage: 'add members to <channel>#{channelName}</channel>',
  },
  grantsRole: {
    id: 'addChannelMembersDialog.grantsRole',
    defaultMessage: 'Adding grants the <role>{roleName}</role> role and sends them the channel key.',
  },
  grantsChosenRole: {
    id: 'addChannelMembersDialog.grantsChosenRole',
    defaultMessage: 'Adding grants the chosen role and sends them the channel key.',
  },
  noKey: {
    id: 'addChannelMembersDialog.noKey',
    defaultMessage:
      "You don't hold this channel's key, so members you add get the role but a member who does hold it has to share it before they can read.",
  },
  rolePlaceholder: { id: 'addChannelMembersDialog.rolePlaceholder', defaultMessage: 'Role to grant' },
  everyoneHasAccess: {
    id: 'addChannelMembersDialog.everyoneHasAccess',
    defaultMessage: 'Everyone in the community already has access to this channel.',
  },
  search: { id: 'addChannelMembersDialog.searchPlaceholder', defaultMessage: 'Search members' },
  noMatches: { id: 'addChannelMembersDialog.noMatches', defaultMessage: 'No member matches.' },
  showAll: { id: 'addChannelMembersDialog.showAll', defaultMessage: 'Show all {count}' },
  added: { id: 'addChannelMembersDialog.added', defaultMessage: 'Added' },
  addMember: { id: 'addChannelMembersDialog.addMember', defaultMessage: 'Add {name}' },
});

const ADD_MEMBERS_INITIAL_ROWS = 50;

/** Gives members access to a private channel through a role. */
export function AddChannelMembersDialog({ channel, onClose }: ChannelDialogProps) {
  const { formatMessage } = useAppIntl();
  const { community, control } = useCommunityPage();
  const { addableRoles: roles, candidates } = useChannelPanel(channel);
  const toggles = useRoleToggles();
  // Members who were added stay in the list, marked as such.
  const [atFirst] = useState(candidates);
  const people = [...new Set([...atFirst, ...candidates])].toSorted();
  const [query, setQuery] = useState('');
  const [isExpanded, setExpanded] = useState(false);
  const [chosen, setChosen] = useState(roles[0]?.roleId);
  // With a single role there is nothing to choose, also if another device has just deleted the chosen one.
  const role = roles.length === 1 ? roles[0] : roles.find(({ roleId }) => roleId === chosen);
  const { name: channelName } = channel;
  const privateChannels = community && control ? listPrivateChannels(community, control) : [];
  const holdsKey = privateChannels.some(({ heldByMe, idHex }) => heldByMe && idHex === channel.idHex);
  const matches = useMatches(people, query);
  const shown = isExpanded ? matches : matches.slice(0, ADD_MEMBERS_INITIAL_ROWS);
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <ChromeDialogContent
        title={formatMessage(MESSAGES.title, { channelName })}
        onOpenAutoFocus={(event) => {
          const search = event.currentTarget instanceof Element && event.currentTarget.querySelector('input');
          if (!search) return;
          event.preventDefault();
          search.focus();
        }}
      >
        <ChromeDialogHeader
          icon={<Lock />}
          title={
            <AppMessage
              {...MESSAGES.heading}
              values={{ channelName, channel: (parts) => <span className="normal-case">{parts}</span> }}
            />
          }
          description={
            roles.length === 1 && role ? (
              <AppMessage
                {...MESSAGES.grantsRole}
                values={{ roleName: role.name, role: (parts) => <strong className="text-foreground">{parts}</strong> }}
              />
            ) : (
              formatMessage(MESSAGES.grantsChosenRole)
            )
          }
        />
        {!holdsKey && <p className="text-sm text-warning">{formatMessage(MESSAGES.noKey)}</p>}
        {roles.length > 1 && (
          <Select value={chosen ?? ''} onValueChange={setChosen}>
            <SelectTrigger aria-label={formatMessage(MESSAGES.rolePlaceholder)}>
              <SelectValue placeholder={formatMessage(MESSAGES.rolePlaceholder)} />
            </SelectTrigger>
            <SelectContent>
              {roles.map(({ name, roleId }) => (
                <SelectItem key={roleId} value={roleId}>
                  {name}
                </SelectItem>
              ))}
            </SelectContent>
          </Select>
        )}
        {people.length === 0 ? (
          <p className="text-center text-muted-foreground">{formatMessage(MESSAGES.everyoneHasAccess)}</p>
        ) : (
          <>
            <SearchField value={query} onChange={setQuery} placeholder={formatMessage(MESSAGES.search)} />
            {matches.length === 0 && (
              <p className="text-center text-muted-foreground">{formatMessage(MESSAGES.noMatches)}</p>
            )}
            <div className="max-h-80 overflow-y-auto overscroll-contain">
              <RowBlocks items={shown} rowHeight="3rem">
                {(pubkey) => (
                  <AddChannelMemberRow
                    key={pubkey}
                    pubkey={pubkey}
                    added={role !== undefined && toggles.rolesFor(pubkey).includes(role.roleId)}
                    onAdd={role && (() => toggles.toggle(pubkey, role.roleId, true))}
                  />
                )}
              </RowBlocks>
              {shown.length < matches.length && (
                <Button variant="ghost" size="small" onClick={() => setExpanded(true)}>
                  {formatMessage(MESSAGES.showAll, { count: matches.length })}
                </Button>
              )}
            </div>
          </>
        )}
      </ChromeDialogContent>
    </Dialog>
  );
}

/** Matches names, addresses and the start of public keys. */
function useMatches(people: readonly Pubkey[], query: string): readonly Pubkey[] {
  const profiles = useMemberProfilesOf(people);
  const text = query.trim().toLowerCase();
  if (!text) return people;
  return people.filter((pubkey) => {
    const metadata = profiles.get(pubkey);
    return pubkey.startsWith(text) || (metadata !== undefined && profileMatchesQuery({ metadata }, text));
  });
}

interface AddChannelMemberRowProps {
  readonly pubkey: Pubkey;
  readonly added: boolean;
  readonly onAdd: (() => void) | undefined;
}

function AddChannelMemberRow({ added, onAdd, pubkey }: AddChannelMemberRowProps) {
  const { formatMessage } = useAppIntl();
  const name = useDisplayName(pubkey, useAuthor(pubkey).data?.metadata);
  return (
    <li className="flex min-h-12 items-center gap-2.5 px-1">
      <PersonAvatar pubkey={pubkey} className="size-8" />
      <span className="min-w-0 flex-1 truncate">
        <UserName pubkey={pubkey} />
      </span>
      {added ? (
        <span className="flex items-center gap-1 px-2 text-sm text-muted-foreground">
          <Check aria-hidden className="size-4" />
          {formatMessage(MESSAGES.added)}
        </span>
      ) : (
        <Button
          size="small"
          variant="outline"
          aria-label={formatMessage(MESSAGES.addMember, { name })}
          icon={<UserRoundPlus className="size-4" />}
          disabled={!onAdd}
          onClick={onAdd}
        >
          {formatMessage(COMMON_MESSAGES.add)}
        </Button>
      )}
    </li>
  );
}
