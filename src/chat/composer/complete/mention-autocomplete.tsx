import { AtSign, Users } from 'lucide-react';
import { useQueryClient } from '@tanstack/react-query';
import { useImperativeHandle, type ReactNode, type Ref, type RefObject } from 'react';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { type AuthorProfile, authorQueryKey } from '#src/core/profiles/author-profile.ts';
import { seedAuthorProfile } from '#src/core/profiles/profile-sync.ts';
import { plainLetters } from '#src/core/plain-letters.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SovraPill } from '#src/personal/sovra/sovra-pill.tsx';
import { useProfileDisplayNames } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { PersonAvatar } from '../../timeline/message/person-avatar.tsx';
import { BotPill } from '../../timeline/message/row/bot-pill.tsx';
import { PeerAvatar, PeerName } from '../../timeline/message/row/peer-identity.tsx';
import type { DisplayIdentity } from '../../timeline/message/types.ts';
import type { Edit } from '../text/model/types.ts';
import { CompletionList, type Completion } from './completion-list.tsx';
import { distinctFirst } from './distinct-first.ts';
import type { ProfileCandidate } from './profile-match.ts';
import { mentionTypedNames, type NamedText } from './typed-names.ts';
import { useProfileSearch, useRestrictedMentionCandidates } from './use-profile-search.ts';
import { useTypedQuery, type TypedQuery } from './use-typed-query.ts';

const LABEL = { id: 'mentionAutocomplete.label', defaultMessage: 'People and roles' };
const ROLE_DESCRIPTION = {
  id: 'mentionAutocomplete.roleDescription',
  defaultMessage: 'Notify everyone with this role',
};
const EVERYONE_DESCRIPTION = {
  id: 'mentionAutocomplete.everyoneDescription',
  defaultMessage: 'Notify everyone in this channel',
};

const EVERYONE = 'everyone';
const MENTION_QUERY_MAX = 50;
const MAX_ROLES = 8;
const NOBODY: readonly string[] = [];
const NO_PEERS: readonly NamedPeer[] = [];

export interface MentionableRole {
  readonly id: string;
  readonly name: string;
}

/** A person without a Nostr profile. */
export interface NamedPeer {
  readonly id: string;
  readonly identity: DisplayIdentity;
  /** The text that mentions the person. */
  readonly mention: string;
}

export interface MentionAutocompleteProps {
  readonly textareaRef: RefObject<HTMLTextAreaElement | null>;
  /** The text of the text area. */
  readonly content: string;
  readonly onInsertMention: (edit: Edit) => void;
  /** Suggests only these people. */
  readonly restrictToPubkeys?: readonly string[] | undefined;
  readonly allowEveryone?: boolean | undefined;
  /** Whether the "@" at a position belongs to an existing mention. */
  readonly isMentionStart?: ((position: number) => boolean) | undefined;
  readonly peers?: readonly NamedPeer[] | undefined;
  readonly roles?: readonly MentionableRole[] | undefined;
  readonly onPickRole?: ((roleId: string) => void) | undefined;
  /** Finds the mentions in a text that was written before this component loaded. */
  readonly namesRef?: Ref<(text: string) => NamedText | undefined> | undefined;
}

/** Suggests people, roles and everyone while the user types a name after "@". */
export function MentionAutocomplete({
  textareaRef,
  content,
  onInsertMention,
  restrictToPubkeys,
  allowEveryone = false,
  isMentionStart,
  peers = NO_PEERS,
  roles = [],
  onPickRole,
  namesRef,
}: MentionAutocompleteProps) {
  const { formatMessage } = useAppIntl();
  const queryClient = useQueryClient();
  useImperativeHandle(namesRef, () => (text: string) => {
    const known = (restrictToPubkeys ?? NOBODY).flatMap((pubkey) => {
      const metadata = queryClient.getQueryData<AuthorProfile>(authorQueryKey(pubkey))?.metadata;
      return metadata ? [{ pubkey, metadata }] : [];
    });
    return mentionTypedNames(text, known, roles);
  });
  const find = (text: string, caret: number) => {
    const typed = findTypedMention(text, caret);
    return typed && !isMentionStart?.(typed.start) ? typed : undefined;
  };
  const state = useTypedQuery({ textareaRef, content, find });
  const { open, close } = state;
  const query = open?.query.toLowerCase() ?? '';
  // A closed list doesn't search.
  const restricted = useRestrictedMentionCandidates(open && restrictToPubkeys ? restrictToPubkeys : NOBODY, query);
  const { data: found = [] } = useProfileSearch(restrictToPubkeys ? '' : query);

  const completion = (key: string, row: ReactNode, replacement: string, onChoose?: () => void): Completion => ({
    key,
    row,
    choose: () => {
      if (!open) return;
      onChoose?.();
      const end = textareaRef.current?.selectionStart ?? open.start + open.query.length + 1;
      onInsertMention({ start: open.start, end, replacement: `${replacement} ` });
      close();
    },
  });
  const candidates = restrictToPubkeys ? restricted : found;
  const names = useProfileDisplayNames(candidates);
  const people = distinctFirst(candidates, names).map(([profile, name]) => {
    const { event, pubkey } = profile;
    // The text box shows the name of the chosen person, whose profile may not be cached yet.
    const remember = () => {
      if (event.id) seedAuthorProfile(queryClient, pubkey, event);
    };
    const mention = `nostr:${safeNpubEncode(pubkey) ?? pubkey}`;
    return completion(pubkey, <MentionProfileRow profile={profile} name={name} />, mention, remember);
  });
  const matchingPeers = peers
    .filter(({ identity: { name, suffix } }) => name.toLowerCase().includes(query) || suffix?.includes(query))
    .map(({ id, identity, mention }) => completion(id, <PeerRow identity={identity} />, mention));
  const matchingRoles = roles
    .filter(({ name }) => name && plainLetters(name).startsWith(plainLetters(query)))
    .slice(0, MAX_ROLES)
    .map((role) =>
      completion(`role:${role.id}`, <MentionRoleRow name={role.name} />, `@${role.name}`, () => onPickRole?.(role.id)),
    );
  const everyone =
    allowEveryone && EVERYONE.startsWith(query) ? [completion(EVERYONE, <MentionEveryoneRow />, `@${EVERYONE}`)] : [];
  return (
    <CompletionList
      textareaRef={textareaRef}
      state={state}
      label={formatMessage(LABEL)}
      marker="data-mention-item"
      className="max-h-60"
      completions={[...people, ...matchingPeers, ...matchingRoles, ...everyone]}
    />
  );
}

/** Finds an "@" at the start of a word, and the text between it and the caret. */
function findTypedMention(text: string, caret: number): TypedQuery | undefined {
  const start = text.lastIndexOf('@', caret - 1);
  const query = text.slice(start + 1, caret);
  const isMention = start >= 0 && caret > 0 && query.length <= MENTION_QUERY_MAX && !/[ \n\t]/.test(query);
  return isMention && /^\s?$/.test(text.charAt(start - 1)) ? { start, query } : undefined;
}

interface MentionProfileRowProps {
  readonly profile: ProfileCandidate;
  readonly name: string;
}

function MentionProfileRow({ name, profile: { event, metadata, pubkey } }: MentionProfileRowProps) {
  return (
    <>
      <PersonAvatar pubkey={pubkey} className="size-7" />
      <span className="grid min-w-0 flex-1 grid-cols-1">
        <span className="flex items-center gap-1.5">
          <span className="name truncate">
            <UserName pubkey={pubkey} name={name} tags={event.tags} />
          </span>
          <BotPill metadata={metadata} />
          <SovraPill metadata={metadata} interactive={false} />
        </span>
        <span className="truncate font-mono text-2xs text-muted-foreground">
          {metadata.nip05 || safeNpubEncode(pubkey)}
        </span>
      </span>
    </>
  );
}

const PeerRow = ({ identity }: Pick<NamedPeer, 'identity'>) => (
  <>
    <PeerAvatar identity={identity} className="size-7" />
    <PeerName identity={identity} className="min-w-0 flex-1 truncate" />
  </>
);

const MentionRoleRow = ({ name }: { readonly name: string }) => (
  <NoticeRow icon={<Users />} name={`@${name}`} description={ROLE_DESCRIPTION} />
);

const MentionEveryoneRow = () => (
  <NoticeRow icon={<AtSign />} name={`@${EVERYONE}`} description={EVERYONE_DESCRIPTION} />
);

interface NoticeRowProps {
  readonly icon: ReactNode;
  readonly name: string;
  readonly description: { readonly id: string; readonly defaultMessage: string };
}

function NoticeRow({ icon, name, description }: NoticeRowProps) {
  const { formatMessage } = useAppIntl();
  return (
    <>
      <span className="grid size-7 flex-none place-items-center text-muted-foreground">{icon}</span>
      <span className="grid min-w-0 flex-1 grid-cols-1">
        <span className="truncate font-semibold">{name}</span>
        <span className="truncate text-2xs text-muted-foreground">{formatMessage(description)}</span>
      </span>
    </>
  );
}
