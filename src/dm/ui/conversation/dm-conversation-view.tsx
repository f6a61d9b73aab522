import { Ban, MessageCircleDashed } from 'lucide-react';
import { useEffect, useState } from 'react';
import { dmReadKey } from '#src/core/names/room-keys.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { ProfileCardProvider } from '#src/shell/ui/people/profile-preview-card.tsx';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useReadMarker } from '#src/accounts/read-marks/read-state-context.ts';
import { ConversationColumn } from '#src/chat/conversation/conversation-column.tsx';
import { useBotFlags } from '#src/chat/composer/bots/use-bot-flags.ts';
import type { ConversationWriting, MessageExtras } from '#src/chat/conversation/types.ts';
import { replyParentIdOf } from '#src/chat/timeline/fold/message-references.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { ReportDialog } from '#src/chat/timeline/panels/moderation/use-user-moderation.tsx';
import { TypingIndicator } from '#src/chat/typing/typing-indicator.tsx';
import { StageSlots } from '#src/chat/timeline/room/stage-slots.tsx';
import { useWhenSeen } from '#src/chat/read-marks/use-when-seen.ts';
import { isNoteToSelf, joinPeerKey, participantsOf, splitPeerKey } from '../../conversation-key.ts';
import { dm17FirstPageStored } from '../../inbox/scan-inbox.ts';
import { useHasNip44Signer } from '../../inbox/use-dm17-context.ts';
import { useDm17ReplyParents } from '../../side/use-reply-parents.ts';
import { useDmTyping } from '../../typing/use-typing.ts';
import { LegacyFallbackRequired } from '../../transport/legacy-fallback-required.ts';
import { useDmProtocolPref } from '../../transport/use-dm-protocol-pref.ts';
import { useDmTransport } from '../../transport/use-dm-transport.ts';
import type { DmConversationKey, DmFocus } from '../../types.ts';
import { ConversationTitle } from '../people/conversation-title.tsx';
import { NoteToSelfIcon } from '../people/note-to-self.tsx';
import { StrangersMedia } from '../people/strangers-media.tsx';
import { useDmConversationName } from '../people/use-conversation-name.ts';
import { BlockDialog } from './block-dialog.tsx';
import { DmHeader } from './dm-header.tsx';
import { FoundMessages } from './found-messages.tsx';
import {
  EncryptedMessagePlaceholder,
  LegacyEncryptionBadge,
  LegacyFallbackNotice,
  LockedBanner,
} from './old-messages.tsx';
import { MessageRequestNotice } from './request-notice.tsx';
import { useInSight } from './use-in-sight.ts';

const MESSAGES = messageDescriptorMap({
  addNote: { id: 'dmsPage.composer.note', defaultMessage: 'Add a note…' },
  message: { id: 'dmsPage.composer.message', defaultMessage: 'Message {name}…' },
  noNotes: { id: 'dmsPage.empty.notesTitle', defaultMessage: 'No notes yet' },
  aboutNotes: {
    id: 'dmsPage.empty.notesDescription',
    defaultMessage: 'Anything you send here is just for you, and syncs to your other devices.',
  },
  noMessages: { id: 'dmsPage.empty.title', defaultMessage: 'No messages yet' },
  sayHello: { id: 'dmsPage.empty.sayHello', defaultMessage: 'Say hello to {name}!' },
  blocked: { id: 'dmsPage.blocked', defaultMessage: 'Blocked' },
  aboutBlocked: { id: 'dmsPage.blockedDescription', defaultMessage: "You won't see messages from {name}." },
});

/** Every message has tags for all participants, so a tag alone isn't a mention. */
const EXTRAS: MessageExtras = { mentionHighlight: false };
const OLD_EXTRAS: MessageExtras = { ...EXTRAS, isFixed: true, nameBadge: <LegacyEncryptionBadge /> };

export interface DmConversationViewProps {
  readonly conversation: DmConversationKey;
  /** The message in the page's address. */
  readonly focusMessageId: string | undefined;
  /** Whether it is a message request from a stranger that the account hasn't answered. */
  readonly isRequest: boolean;
  /**
   * Whether someone in it is a stranger. No typing signals are then sent, because they would reveal that the user is
   * online.
   */
  readonly isStranger: boolean;
  /** Whether media must not load automatically. */
  readonly isMediaHeld: boolean;
  /** Accepts a message request. The first reply does so too. */
  readonly onAccept: () => void;
  readonly onBack: () => void;
  /** Called when the user has blocked the peer, so that the page leaves the conversation and doesn't return to it. */
  readonly onBlocked: () => void;
}

/** An open private conversation. Use the conversation as its `key`. */
export function DmConversationView(props: DmConversationViewProps) {
  const { conversation, focusMessageId, isRequest, isStranger, onAccept, onBack } = props;
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const self = useCurrentUser().user?.pubkey;
  const peers = splitPeerKey(conversation);
  const isNotes = isNoteToSelf(conversation, self);
  const peer = peers.length === 1 && !isNotes ? peers[0] : undefined;
  const { metadata, name } = useDmConversationName(peers);
  const { entries: commands } = useBotFlags(metadata?.bot ? peers : undefined);
  const knownCommands = new Set(commands.map(({ command }) => command.name));
  const isBlocked = useMuteList().mutedPubkeys.has(peer ?? '');
  const controls = useDmTransport(conversation, focusMessageId);
  const { canDm17, dm17Ids, encryptedIds, entries, latestAt, transport } = controls;
  const { messages } = transport;
  const isFocusSettled = useCurrentAddress(conversation, focusMessageId, controls.focus);
  // The timeline reports that the page is ready when it renders rows. Without any, this does.
  const isEmptyHere = !transport.isLoading && messages.length === 0;
  useEffect(() => {
    if (self && isEmptyHere) void dm17FirstPageStored(self).then(markBootSettled);
  }, [self, isEmptyHere]);
  const { typers, publishTyping } = useDmTyping(conversation, canDm17 && !isStranger, messages);
  const parents = useDm17ReplyParents(conversation, messages, replyParentIdOf);
  const { pref } = useDmProtocolPref(peer);
  const [hasAgreed, setHasAgreed] = useState(false);
  const allowsLegacy = hasAgreed && pref === 'auto';
  const [query, setQuery] = useState<string>();
  const [isBlocking, setBlocking] = useState(false);
  const [isReporting, setReporting] = useState(false);
  const isSearching = query !== undefined && query.trim() !== '';
  const watchSight = useInSight(controls.decryptVisible);
  useReadMark(conversation, latestAt);

  const send: ConversationWriting['send'] = async (content, tags, replyTo) => {
    const sentTags = replyTo ? [...tags, ['e', replyTo.id]] : tags;
    try {
      await controls.send(content, sentTags, { allowLegacy: allowsLegacy });
    } catch (error) {
      if (error instanceof LegacyFallbackRequired) setHasAgreed(false);
      throw error;
    }
    if (isRequest) onAccept();
  };
  // `asksForLegacy`: users who have chosen a protocol for this conversation aren't asked.
  const isUnable = !useHasNip44Signer() && !peer;
  const asksForLegacy = peer && pref === 'auto' && !canDm17 && !transport.isLoading && !allowsLegacy;
  // Files are already encrypted while the recipients' relays are being looked up, because a server may keep them
  // forever.
  const isOldStyle = !canDm17 && (controls.legacyPinned || allowsLegacy);
  const title = <ConversationTitle peers={peers} name={name} />;
  const empty = isNotes
    ? { title: MESSAGES.noNotes, text: MESSAGES.aboutNotes }
    : isBlocked
      ? { title: MESSAGES.blocked, text: MESSAGES.aboutBlocked }
      : { title: MESSAGES.noMessages, text: MESSAGES.sayHello };
  const leaveSearchFor = (messageId: string) => {
    setQuery(undefined);
    void navigate(buildRoutePath({ kind: 'dm', peer: conversation, messageId }));
  };
  const extrasOf = ({ id }: TimelineMessage) => ({ ...(dm17Ids.has(id) ? EXTRAS : OLD_EXTRAS), knownCommands });
  const drawEncrypted = ({ created_at: createdAt, id, pubkey }: TimelineMessage, continuation: boolean) =>
    encryptedIds.has(id) && (
      <EncryptedMessagePlaceholder
        {...{ id, pubkey, createdAt, continuation, watchSight }}
        isDeclined={controls.decryptDeclined}
        onDecrypt={controls.decryptOne}
      />
    );
  return (
    <StrangersMedia isStranger={props.isMediaHeld}>
      <ProfileCardProvider>
        <ConversationColumn
          id={conversation}
          room={{ kind: 'dm', peer: conversation }}
          permalink={self && { kind: 'dm', peer: participantsOf(conversation, self) }}
          focus={{ enabled: isFocusSettled }}
          transport={transport}
          allMessages={[...messages, ...parents.values()]}
          entries={entries}
          syncing={controls.syncing}
          typing={<TypingIndicator pubkeys={isSearching ? [] : typers} />}
          messageExtras={extrasOf}
          renderMessage={(message, continuation) => drawEncrypted(message, continuation) || undefined}
          renderList={
            isSearching
              ? () => <FoundMessages {...{ transport, encryptedIds, extrasOf, query }} onJump={leaveSearchFor} />
              : undefined
          }
          header={
            <>
              <DmHeader
                conversation={conversation}
                controls={controls}
                query={query}
                onSearch={setQuery}
                onBack={onBack}
                onBlock={() => setBlocking(true)}
                onReport={() => setReporting(true)}
              />
              <StageSlots />
              {controls.decryptDeclined && controls.hasEncrypted && <LockedBanner onDecrypt={controls.decryptAll} />}
            </>
          }
          emptyState={
            <EmptyState icon={isNotes ? <NoteToSelfIcon sizePx={40} /> : isBlocked ? <Ban /> : <MessageCircleDashed />}>
              <span className="block font-medium text-foreground">{formatMessage(empty.title)}</span>
              {formatMessage(empty.text, { name: title })}
            </EmptyState>
          }
          aboveComposer={
            isRequest && (
              <MessageRequestNotice peers={peers} onAccept={onAccept} onBlock={peer && (() => setBlocking(true))} />
            )
          }
          insteadOfComposer={
            (asksForLegacy || isUnable) && (
              <LegacyFallbackNotice name={title} onEnable={peer && (() => setHasAgreed(true))} />
            )
          }
          writing={{
            groupId: conversation,
            placeholder: formatMessage(isNotes ? MESSAGES.addNote : MESSAGES.message, { name }),
            mentionPubkeys: peers,
            bots: peer ? { pubkeys: peers, isDirect: true } : undefined,
            attachments: { isEncrypted: !isOldStyle, lifetimeSecs: controls.disappearingTimer },
            onTyping: publishTyping,
            canAnswer: canDm17,
            send,
          }}
        />
        {isBlocking && peer && (
          <BlockDialog pubkey={peer} name={name} onClose={() => setBlocking(false)} onBlocked={props.onBlocked} />
        )}
        {isReporting && peer && (
          <AskedPart onFailure={() => setReporting(false)}>
            <ReportDialog target={{ pubkey: peer }} onClose={() => setReporting(false)} />
          </AskedPart>
        )}
      </ProfileCardProvider>
    </StrangersMedia>
  );
}

/**
 * Redirects from the address of a message that was edited or belongs to another conversation, which happens because
 * shared links may only name their reader. Returns true when no redirect is needed.
 */
function useCurrentAddress(
  conversation: DmConversationKey,
  messageId: string | undefined,
  { isLoading, message }: DmFocus,
): boolean {
  const navigate = useNavigate();
  const place = message && buildRoutePath({ kind: 'dm', peer: joinPeerKey(message.peers), messageId: message.rumorId });
  const isElsewhere = place !== undefined && place !== buildRoutePath({ kind: 'dm', peer: conversation, messageId });
  useEffect(() => {
    if (isElsewhere) void navigate(place, { replace: true });
  }, [isElsewhere, navigate, place]);
  return !isLoading && !isElsewhere;
}

/** Marks messages as read when they are visible. */
function useReadMark(conversation: DmConversationKey, latestAt: number): void {
  const { markRead } = useReadMarker();
  useWhenSeen(latestAt, () => {
    if (latestAt > 0) markRead(dmReadKey(conversation), latestAt);
  });
}
