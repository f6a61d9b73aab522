import { Fragment } from 'react';
import { cn } from '#src/shell/ui/cn.ts';
import { CHIP_CLASS } from '#src/chat/render/content/links/self-link-chip.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { EVENT_ID } from '#src/chat/timeline/dom-attributes.ts';
import { isMeAction, meActionText } from '#src/chat/timeline/message/me-action.ts';
import type { MeshActions } from '#src/chat/timeline/message/row/mesh-profile-preview.tsx';
import { MessageRow } from '#src/chat/timeline/message/row/message-row.tsx';
import { PeerName } from '#src/chat/timeline/message/row/peer-identity.tsx';
import { MESH_MENTION_PATTERN, mentionsMeshName, meshNameSuffix, type MeshIdentity } from './mesh-identity.ts';

export interface MeshMessageRowProps {
  readonly message: TimelineMessage;
  readonly continuation: boolean;
  readonly identity: MeshIdentity;
  readonly myPeerID: string | null;
  readonly actions: MeshActions;
}

/**
 * A message from someone nearby. It is rendered as plain text, because a link or image in it could tell a server that
 * it was read.
 */
export function MeshMessageRow({ actions, continuation, identity, message, myPeerID }: MeshMessageRowProps) {
  const isMentioned = mentionsMeshName(message.content, myPeerID);
  return (
    <MessageRow
      pubkey={message.pubkey}
      identityOverride={identity}
      meshActions={actions}
      createdAt={message.created_at}
      continuation={continuation && !isMentioned}
      containerProps={{ [EVENT_ID]: message.id }}
      className={cn(isMentioned && 'bg-primary/7 shadow-[inset_2px_0_hsl(var(--primary))] hover:bg-primary/10!')}
    >
      <div dir="auto" className="max-w-176 wrap-anywhere whitespace-pre-wrap">
        {isMeAction(message) ? (
          <span className="italic">
            <PeerName identity={{ name: identity.name, color: identity.color }} className="font-bold not-italic" />{' '}
            <MeshMentionText text={meActionText(message)} myPeerID={myPeerID} />
          </span>
        ) : (
          <MeshMentionText text={message.content} myPeerID={myPeerID} />
        )}
      </div>
    </MessageRow>
  );
}

function MeshMentionText({ myPeerID, text }: { readonly text: string; readonly myPeerID: string | null }) {
  const mentions = [...text.matchAll(MESH_MENTION_PATTERN)];
  const endOf = (at: number) => (mentions[at] ? mentions[at].index + mentions[at][0].length : 0);
  return (
    <>
      {mentions.map(({ 0: whole, 1: name, 2: suffix, index }, at) => {
        const isMe = myPeerID !== null && suffix?.toLowerCase() === meshNameSuffix(myPeerID);
        return (
          <Fragment key={index}>
            {text.slice(endOf(at - 1), index)}
            <span data-tip={whole} className={isMe ? CHIP_CLASS : 'rounded-xs bg-wash-2 px-1 font-medium'}>
              @{name}
            </span>
          </Fragment>
        );
      })}
      {text.slice(endOf(mentions.length - 1))}
    </>
  );
}
