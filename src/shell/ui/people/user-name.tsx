'use no memo';

import { useContext, type CSSProperties, type ReactNode } from 'react';
import { anonymousId, splitId } from '#src/core/profiles/distinct-name.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { pubkeyHue } from './avatar-initial.tsx';
import { isAnonymousName, useDisplayName } from './display-name.ts';
import { EmojiTextContext, useKnownProfile, type EmojiTextProps, type EventTags } from './people-context.ts';

export interface UserNameProps {
  readonly pubkey?: string | undefined;
  /** The result of `useDisplayName`, or another text for the person. Defaults to the display name. */
  readonly name?: string | undefined;
  /** The tags that define the name's custom emoji. Defaults to those of the profile. */
  readonly tags?: EventTags | undefined;
}

/** A person's name, or a placeholder while the profile is loading. */
export function UserName({ pubkey, name, tags }: UserNameProps) {
  const profile = useKnownProfile(pubkey);
  const displayName = useDisplayName(pubkey, profile.metadata);
  const drawEmojiText = useContext(EmojiTextContext);
  const text = name ?? displayName;
  const anonymous = isAnonymousName(text);
  if (anonymous && profile.pending) return <NamePlaceholder />;
  return (
    <>
      {drawName({ pubkey, text, tags: tags ?? profile.tags ?? [] }, drawEmojiText)}
      {anonymous && pubkey && <AnonymousId pubkey={pubkey} />}
    </>
  );
}

/**
 * A name with its custom emoji. With images, anybody could look like somebody else, or push an id out of sight. So the
 * id always stands beside such a name, also where that is cut off.
 */
export function drawName(props: EmojiTextProps, drawEmojiText: (props: EmojiTextProps) => ReactNode): ReactNode {
  const { pubkey, text } = props;
  if (!pubkey) return drawEmojiText(props);
  const [name, id = anonymousId(pubkey)] = splitId(pubkey, text);
  const drawn = drawEmojiText({ ...props, text: name });
  if (drawn === name) return text;
  return (
    <span className="inline-flex max-w-full items-baseline">
      <span className="min-w-0 truncate">{drawn}</span>
      <span className="flex-none">{id}</span>
    </span>
  );
}

/** Has an accessible name, because a button often contains nothing but the name. */
export function NamePlaceholder() {
  const label = useAppIntl().formatMessage(COMMON_MESSAGES.loading);
  return <span role="img" aria-label={label} className="skeleton inline-block h-[0.8em] w-[6em] align-baseline" />;
}

function AnonymousId({ pubkey }: { readonly pubkey: string }) {
  const tint = { '--tint': `hsl(${pubkeyHue(pubkey) ?? 0} 70% 60%)` } as CSSProperties;
  return (
    <span className="tinted ms-1" style={tint}>
      {anonymousId(pubkey)}
    </span>
  );
}
