'use no memo';

import { useContext, type ReactNode } from 'react';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { parseSovraMembership, sovraFrameStyle, sovraNameStyle } from '#src/personal/sovra/membership.ts';
import { SovraPill } from '#src/personal/sovra/sovra-pill.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { AvatarInitial, KnownInitial } from '#src/shell/ui/people/avatar-initial.tsx';
import { getAvatarShape } from '#src/shell/ui/people/avatar-shape.ts';
import { Avatar, AvatarFallback, AvatarImage } from '#src/shell/ui/people/avatar.tsx';
import { isAnonymousName, useAuthorDisplay } from '#src/shell/ui/people/display-name.ts';
import { EmojiTextContext } from '#src/shell/ui/people/people-context.ts';
import { ProfilePreviewCard } from '#src/shell/ui/people/profile-preview-card.tsx';
import { drawName, UserName } from '#src/shell/ui/people/user-name.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { BotPill } from './bot-pill.tsx';
import { AUTHOR_LINE, AVATAR, tintOf } from './name-look.ts';
import { PersonMark } from './person-mark.tsx';

export interface AuthorLineProps {
  /** The DOM id of the line with the name. */
  readonly id: string;
  /** Shown after the name. */
  readonly badges: ReactNode;
  /** The time and the marks of the message. */
  readonly children: ReactNode;
}

interface MessageAuthorProps extends AuthorLineProps {
  readonly pubkey: string;
}

/** The avatar and the line with the name: two grid cells in one component, so that the profile is read only once. */
export function MessageAuthor({ id, pubkey, badges, children }: MessageAuthorProps) {
  const { data } = useAuthor(pubkey);
  const { displayName, color, label } = useAuthorDisplay(pubkey, data?.metadata);
  const drawEmojiText = useContext(EmojiTextContext);
  // Scrolling renders dozens of rows at a time, and the kit's components would each read the profile again.
  const isNamed = !isAnonymousName(displayName);
  const picture = data?.metadata?.picture;
  const sovra = parseSovraMembership(data?.metadata);
  return (
    <>
      <ProfilePreviewCard pubkey={pubkey}>
        <button type="button" tabIndex={-1} aria-hidden className={AVATAR} {...sovraFrameStyle(sovra?.frame)}>
          <Avatar shape={getAvatarShape(data?.metadata)} className="size-9">
            {picture && <AvatarImage pubkey={pubkey} src={picture} imeta={data?.imeta?.picture} />}
            <AvatarFallback>
              {isNamed ? (
                <KnownInitial name={displayName} pubkey={pubkey} />
              ) : (
                <AvatarInitial name={displayName} pubkey={pubkey} />
              )}
            </AvatarFallback>
          </Avatar>
        </button>
      </ProfilePreviewCard>
      <div id={id} className={AUTHOR_LINE}>
        <ProfilePreviewCard pubkey={pubkey}>
          <button
            type="button"
            className={cn('name -mb-0.5 min-w-0 truncate pb-0.5 underline-offset-3 hover:underline', color && 'tinted')}
            style={tintOf(color)}
            {...(!color && sovraNameStyle(sovra?.name, 'twice'))}
          >
            {isNamed ? (
              drawName({ pubkey, text: displayName, tags: data?.event?.tags ?? [] }, drawEmojiText)
            ) : (
              <UserName pubkey={pubkey} name={displayName} />
            )}
          </button>
        </ProfilePreviewCard>
        <PersonMark pubkey={pubkey} />
        <BotPill metadata={data?.metadata} />
        <SovraPill metadata={data?.metadata} />
        {badges}
        {label && (
          <Pill className="max-w-[35%] min-w-0 self-center">
            <span className="truncate">{label}</span>
          </Pill>
        )}
        {children}
      </div>
    </>
  );
}
