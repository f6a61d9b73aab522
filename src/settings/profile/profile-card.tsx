import { AtSign, Check, Copy } from 'lucide-react';
import { useContext, type CSSProperties } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { AuthorProfile } from '#src/core/profiles/author-profile.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { safeNpubEncode, shortNpub } from '#src/core/nostr/nip19.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/button.tsx';
import { AvatarInitial } from '#src/shell/ui/people/avatar-initial.tsx';
import { getAvatarShape } from '#src/shell/ui/people/avatar-shape.ts';
import { Avatar, AvatarFallback, AvatarImage, ShowFacesContext } from '#src/shell/ui/people/avatar.tsx';
import { profileDisplayName, useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { mentionProfile } from '#src/shell/ui/people/mention-listeners.ts';
import type { ProfileCardBodyProps } from '#src/shell/ui/people/profile-preview-card.tsx';
import { useFallbackImageSource } from '#src/shell/ui/people/use-fallback-image-source.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Pill } from '#src/shell/ui/pill.tsx';
import { toast } from '#src/shell/ui/toast.ts';
import { useCopied } from '#src/chat/render/content/use-copied.ts';
import { readPronouns } from '#src/chat/timeline/fold/read-pronouns.ts';
import { BotPill } from '#src/chat/timeline/message/row/bot-pill.tsx';
import { memberRoles } from '#src/community/protocol/roster/member-permissions.ts';
import { roleColorHex } from '#src/community/protocol/roster/role-color.ts';
import { compareRoles } from '#src/community/protocol/roster/role-order.ts';
import { CommunityPageContext } from '#src/community/sync/view/community-page.ts';

const MESSAGES = messageDescriptorMap({
  copyNpub: { id: 'profilePreviewCard.copyNpub', defaultMessage: 'Copy npub' },
  mention: { id: 'profilePreviewCard.mention', defaultMessage: 'Mention' },
  openChannel: {
    id: 'profilePreviewCard.openChannelToMention',
    defaultMessage: 'Open a channel to mention someone',
  },
});

/** Who somebody is, at a glance. */
export function ProfileCard({ onClose, pubkey }: ProfileCardBodyProps) {
  const { formatMessage } = useAppIntl();
  const { data = {} } = useAuthor(pubkey);
  const { event, imeta, metadata } = data;
  const isMe = useCurrentUser().user?.pubkey === pubkey;
  const name = useDisplayName(pubkey, metadata);
  const ownName = profileDisplayName(metadata, pubkey);
  const pronouns = readPronouns({ pronouns: metadata?.['pronouns'] });
  const mention = () => {
    if (mentionProfile(pubkey)) onClose();
    else toast({ title: formatMessage(MESSAGES.openChannel) });
  };
  return (
    <>
      <Banner profile={data} />
      <div className="grid gap-2 px-4 pb-4">
        <Avatar shape={getAvatarShape(metadata)} className="-mt-9 size-18 ring-4 ring-popover">
          <AvatarImage src={metadata?.picture} imeta={imeta?.picture} />
          <AvatarFallback className="text-xl">
            <AvatarInitial name={name} pubkey={pubkey} />
          </AvatarFallback>
        </Avatar>
        <div>
          <h2 className="name flex items-center gap-1.5 text-lg">
            <span className="truncate">
              <UserName pubkey={pubkey} name={name} tags={name === ownName ? event?.tags : []} />
            </span>
            <BotPill metadata={metadata} />
          </h2>
          {name !== ownName && (
            <p className="truncate text-sm text-muted-foreground">
              <UserName pubkey={pubkey} name={ownName} tags={event?.tags} />
            </p>
          )}
          {pronouns && <p className="text-sm text-muted-foreground">{pronouns}</p>}
        </div>
        <Roles pubkey={pubkey} />
        <NpubButton pubkey={pubkey} />
        {metadata?.about && <p className="line-clamp-4 text-sm wrap-anywhere whitespace-pre-line">{metadata.about}</p>}
        {!isMe && (
          <Button icon={<AtSign className="size-4" />} onClick={mention} className="mt-1">
            {formatMessage(MESSAGES.mention)}
          </Button>
        )}
      </div>
    </>
  );
}

function Banner({ profile: { imeta, metadata } }: { readonly profile: AuthorProfile }) {
  const picture = useFallbackImageSource(useContext(ShowFacesContext) ? metadata?.banner : undefined, imeta?.banner);
  return (
    <div className="aspect-3/1 bg-wash-2">
      {picture.src && !picture.failed && (
        <img
          alt=""
          src={picture.src}
          loading="lazy"
          decoding="async"
          onError={() => picture.onError()}
          className="size-full object-cover"
        />
      )}
    </div>
  );
}

/** In the community around the card. */
function Roles({ pubkey }: { readonly pubkey: Pubkey }) {
  const roster = useContext(CommunityPageContext)?.control?.roster;
  const roles = roster ? memberRoles(roster, pubkey).toSorted(compareRoles) : [];
  if (roles.length === 0) return null;
  return (
    <ul className="flex flex-wrap gap-1">
      {roles.map(({ color, name, roleId }) => {
        const tint = roleColorHex(color);
        return (
          <li key={roleId} className="flex max-w-full">
            <Pill title={name} style={{ '--tint': tint } as CSSProperties} className={tint ? 'tinted' : undefined}>
              <span className="truncate">{name}</span>
            </Pill>
          </li>
        );
      })}
    </ul>
  );
}

function NpubButton({ pubkey }: { readonly pubkey: Pubkey }) {
  const { formatMessage } = useAppIntl();
  const npub = safeNpubEncode(pubkey) ?? '';
  const { copy, isCopied } = useCopied(npub);
  const Icon = isCopied ? Check : Copy;
  if (!npub) return null;
  return (
    <button
      type="button"
      onClick={copy}
      data-tip={formatMessage(MESSAGES.copyNpub)}
      className="flex w-fit items-center gap-1.5 font-mono text-xs text-muted-foreground hover:text-foreground touch:min-h-8"
    >
      <span className="sr-only">{formatMessage(MESSAGES.copyNpub)}</span>
      {shortNpub(pubkey)}
      <Icon aria-hidden className="size-3.5 stroke-2" />
    </button>
  );
}
