import { ArrowLeft, MailOpen } from 'lucide-react';
import { useEffect, useState, type ReactNode } from 'react';
import { nowMs } from '#src/core/clock.ts';
import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import { formatRelativeAge } from '#src/core/age-format.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { CREST_PATH } from '#src/shell/ui/brand/mark-paths.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { usePageTitle } from '#src/shell/ui/panes/page-title.ts';
import { Popover, PopoverContent, PopoverTrigger } from '#src/shell/ui/overlays/popover.tsx';
import { useDecryptedImage } from '#src/media/encrypted/use-decrypted-image.ts';
import type { InviteBundle } from '#src/community/protocol/invites/types.ts';
import { isInviteBundleExpired } from '#src/community/protocol/invites/validate-invite-bundle.ts';
import { StrangersMedia } from '#src/dm/ui/people/strangers-media.tsx';
import { communityGradient, communityHue } from './community-hue.ts';
import { CommunityTile } from './community-tile.tsx';
import { FriendsHere } from './friends-here.tsx';
import { InviteSender } from './invite-sender.tsx';
import { InviteWaveField } from './invite-wave-field.tsx';

const MESSAGES = messageDescriptorMap({
  backToInvites: { id: 'invitesPage.detail.backToInvites', defaultMessage: 'Back to invites' },
  title: { id: 'invitesPage.detail.title', defaultMessage: 'Encrypted community invite' },
  titleCatchUp: { id: 'invitesPage.detail.titleCatchUp', defaultMessage: 'Updated community keys' },
  channels: {
    id: 'invitesPage.detail.channels',
    defaultMessage: '{count, plural, one {# channel} other {# channels}}',
  },
  channelsHint: {
    id: 'invitesPage.detail.channelsHint',
    defaultMessage: 'Channels this invite gets you into. There may be more inside.',
  },
  sent: { id: 'invitesPage.detail.sent', defaultMessage: 'Sent {time}' },
  requestNotice: {
    id: 'invitesPage.detail.requestNotice',
    defaultMessage: 'You don’t know this sender. Only accept invites from people you trust.',
  },
  showArt: { id: 'invitesPage.detail.showArt', defaultMessage: 'Show the community’s images' },
  catchUpExplainer: {
    id: 'invitesPage.detail.catchUpExplainer',
    defaultMessage:
      'Someone sent you access to more channels in a community you’re already in. Accepting just adds those channels, and nothing else changes.',
  },
  relays: {
    id: 'invitesPage.detail.relays',
    defaultMessage: '{count, plural, one {# relay} other {# relays}}',
  },
  relaysHint: {
    id: 'invitesPage.detail.relaysHint',
    defaultMessage: "Servers that carry this community's messages.",
  },
  hostedOn: { id: 'invitesPage.hostedOn', defaultMessage: 'Hosted on' },
  expired: { id: 'invitesPage.detail.expired', defaultMessage: 'Expired' },
  expiredHint: { id: 'invitesPage.detail.expiredHint', defaultMessage: 'This invite can no longer be accepted.' },
  explainer: {
    id: 'invitesPage.detail.explainer',
    defaultMessage: 'Accepting adds this community to your list. What’s said inside stays private to the people in it.',
  },
  decline: { id: 'invitesPage.detail.decline', defaultMessage: 'Decline' },
  notNow: { id: 'invitesPage.detail.notNow', defaultMessage: 'Not now' },
  inviteExpired: { id: 'invitesPage.detail.inviteExpired', defaultMessage: 'Invite expired' },
  joining: { id: 'invitesPage.detail.joining', defaultMessage: 'Joining…' },
  acceptInvite: { id: 'invitesPage.detail.acceptInvite', defaultMessage: 'Accept invite' },
  adding: { id: 'invitesPage.detail.adding', defaultMessage: 'Adding…' },
  addChannels: { id: 'invitesPage.detail.addChannels', defaultMessage: 'Add channels' },
});

export interface InviteDetailProps {
  readonly bundle: InviteBundle;
  readonly communityId: string;
  readonly name: string;
  /** The sender, and the time in seconds. Links have neither. */
  readonly sender?: string;
  readonly receivedAt?: number;
  /** Whether it contains channel keys for somebody who is already a member. */
  readonly isCatchUp?: boolean;
  /**
   * Whether the sender is unknown. Then nothing loads that would tell them who reads the invite, until the user allows
   * it.
   */
  readonly isRequest?: boolean;
  readonly accepting: boolean;
  readonly declining?: boolean;
  readonly onAccept: () => void;
  readonly onDecline: () => void;
  /** Returns to the list, which the invite covers on phones. */
  readonly onBack?: () => void;
  /** Replaces the accept button for users who aren't logged in. They don't see any details about relays. */
  readonly signInSlot?: ReactNode;
  /** Small print below the buttons. */
  readonly note?: ReactNode;
}

/** Shows an invite with the two answers to it. */
export function InviteDetail(props: InviteDetailProps) {
  const { accepting, bundle, communityId, declining = false, isCatchUp = false, isRequest = false, name } = props;
  const { note, onAccept, onBack, onDecline, receivedAt, sender, signInSlot } = props;
  const { formatMessage } = useAppIntl();
  usePageTitle(name);
  const isExpired = useIsExpired(bundle);
  /** Id of the community whose images the user has asked for. */
  const [releasedId, setReleasedId] = useState<string>();
  const isHeld = isRequest && releasedId !== communityId;
  const icon = isHeld ? undefined : bundle.icon;
  const hue = communityHue(communityId);
  const description = bundle.description?.trim();
  const [accept, joining] = isCatchUp
    ? [MESSAGES.addChannels, MESSAGES.adding]
    : [MESSAGES.acceptInvite, MESSAGES.joining];
  const facts = [
    bundle.channels.length > 0 && (
      <li key="channels" data-tip={formatMessage(MESSAGES.channelsHint)}>
        {formatMessage(MESSAGES.channels, { count: bundle.channels.length })}
      </li>
    ),
    bundle.relays.length > 0 && !signInSlot && (
      <li key="relays">
        <RelayList relays={bundle.relays} />
      </li>
    ),
    receivedAt !== undefined && (
      <li key="sent">{formatMessage(MESSAGES.sent, { time: formatRelativeAge(receivedAt) })}</li>
    ),
    isExpired && (
      <li key="expired" data-tip={formatMessage(MESSAGES.expiredHint)} className="font-medium text-destructive">
        {formatMessage(MESSAGES.expired)}
      </li>
    ),
  ];
  return (
    <div className="relative isolate flex min-h-full flex-col">
      <div className="absolute inset-0 -z-10">
        <InviteWaveField hue={hue} />
      </div>
      <header className="flex h-12 flex-none items-center gap-2 border-b border-chrome-divider bg-chrome px-4 touch:h-13">
        {onBack && (
          <IconButton
            label={formatMessage(MESSAGES.backToInvites)}
            onClick={onBack}
            className="-ms-2 sidebar:hidden touch:size-11"
          >
            <ArrowLeft />
          </IconButton>
        )}
        <MailOpen aria-hidden />
        <p className="truncate text-base font-semibold">
          {formatMessage(isCatchUp ? MESSAGES.titleCatchUp : MESSAGES.title)}
        </p>
      </header>
      <CommunityStrip hue={hue} icon={icon} banner={isHeld ? undefined : bundle.banner} />
      <div className="relative isolate mx-auto -mt-12 w-full max-w-2xl px-4 pb-8 sm:px-6">
        <div
          aria-hidden
          className="absolute inset-x-0 top-24 bottom-0 -z-10 bg-background"
          style={{ maskImage: CALM }}
        />
        <CommunityTile
          name={name}
          communityId={communityId}
          icon={icon}
          className="relative size-24 rounded-lg text-3xl"
        />
        <h1 className="mt-4 text-xl font-semibold break-words">{name}</h1>
        <ul className="mt-1 flex flex-wrap gap-x-2 text-sm text-muted-foreground [&>li+li]:before:me-2 [&>li+li]:before:content-['·']">
          {facts}
        </ul>
        {!isHeld && !signInSlot && <FriendsHere bundle={bundle} />}
        {description && <p className="mt-4 text-base break-words whitespace-pre-line">{description}</p>}
        {sender && (
          <StrangersMedia isStranger={isHeld}>
            <InviteSender pubkey={sender} isCatchUp={isCatchUp}>
              {isRequest && <p className="text-sm">{formatMessage(MESSAGES.requestNotice)}</p>}
              {isHeld && (bundle.banner || bundle.icon) && (
                <Button variant="ghost" size="small" className="w-fit" onClick={() => setReleasedId(communityId)}>
                  {formatMessage(MESSAGES.showArt)}
                </Button>
              )}
            </InviteSender>
          </StrangersMedia>
        )}
        <p className="mt-6 text-sm text-muted-foreground">
          {formatMessage(isCatchUp ? MESSAGES.catchUpExplainer : MESSAGES.explainer)}
        </p>
        <div className="mt-4 flex flex-col-reverse gap-2.5 sm:flex-row [&>*]:sm:min-w-40">
          {/* The button's own background is transparent, and the waves would show through. */}
          <div className="cut grid bg-background">
            <Button size="large" busy={declining} disabled={accepting} onClick={onDecline}>
              {formatMessage(isCatchUp ? MESSAGES.notNow : MESSAGES.decline)}
            </Button>
          </div>
          {signInSlot ?? (
            <Button
              variant="primary"
              size="large"
              busy={accepting}
              disabled={isExpired || declining}
              onClick={onAccept}
            >
              {formatMessage(isExpired ? MESSAGES.inviteExpired : accepting ? joining : accept)}
            </Button>
          )}
        </div>
        {note && <div className="mt-4 flex sm:text-start">{note}</div>}
      </div>
    </div>
  );
}

/** Hides the waves behind the text. */
const CALM = 'radial-gradient(closest-side, black 70%, transparent)';
const FADE = 'linear-gradient(transparent, black 15%, black 40%, transparent)';

interface CommunityStripProps {
  readonly hue: number;
  readonly icon: EncryptedImageRef | undefined;
  readonly banner: EncryptedImageRef | undefined;
}

/** The community's banner, or else its icon, enlarged and blurred, or else the crest. */
function CommunityStrip({ banner, hue, icon }: CommunityStripProps) {
  const bannerPicture = useDecryptedImage(banner);
  const iconPicture = useDecryptedImage(icon);
  const picture = bannerPicture ?? iconPicture;
  return (
    <div
      aria-hidden
      className="relative grid h-48 flex-none place-items-center overflow-hidden sm:h-56"
      style={{ maskImage: FADE, ...(!bannerPicture && { backgroundImage: communityGradient(hue) }) }}
    >
      {picture ? (
        <img
          src={picture}
          alt=""
          className={cn('size-full object-cover', !bannerPicture && 'scale-125 opacity-50 blur-2xl')}
        />
      ) : (
        <svg viewBox="0 0 128 128" className="size-60 text-foreground opacity-6">
          <path fill="currentColor" fillRule="evenodd" d={CREST_PATH} />
        </svg>
      )}
    </div>
  );
}

function RelayList({ relays }: { readonly relays: readonly string[] }) {
  const { formatMessage } = useAppIntl();
  return (
    <Popover>
      <PopoverTrigger
        data-tip={formatMessage(MESSAGES.relaysHint)}
        className="underline decoration-line underline-offset-3 hover:text-foreground"
      >
        {formatMessage(MESSAGES.relays, { count: relays.length })}
      </PopoverTrigger>
      <PopoverContent aria-label={formatMessage(MESSAGES.hostedOn)} align="start" className="max-h-60 p-3">
        <p className="caps mb-1.5 text-2xs text-muted-foreground">{formatMessage(MESSAGES.hostedOn)}</p>
        <ul className="font-mono text-sm">
          {relays.map((url) => (
            <li key={url} className="break-all">
              {url}
            </li>
          ))}
        </ul>
      </PopoverContent>
    </Popover>
  );
}

/** The longest delay that timers support. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** Updates when the invite expires. */
function useIsExpired(bundle: InviteBundle): boolean {
  const [isExpired, setIsExpired] = useState(() => isInviteBundleExpired(bundle, nowMs()));
  const { expires_at: expiresAt } = bundle;
  useEffect(() => {
    const leftMs = (expiresAt ?? Infinity) - nowMs();
    if (leftMs > LONGEST_TIMER_MS) return undefined;
    const timer = setTimeout(() => setIsExpired(true), leftMs + 1);
    return () => clearTimeout(timer);
  }, [expiresAt]);
  return isExpired;
}
