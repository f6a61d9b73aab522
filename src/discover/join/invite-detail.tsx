import { MailOpen } from 'lucide-react';
import { useEffect, useState, type ReactNode } from 'react';
import { nowMs } from '#src/core/clock.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { CREST_PATH } from '#src/shell/ui/brand/mark-paths.ts';
import { Button } from '#src/shell/ui/button.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '#src/shell/ui/popover.tsx';
import type { InviteBundle } from '#src/community/protocol/invites/types.ts';
import { isInviteBundleExpired } from '#src/community/protocol/invites/validate-invite-bundle.ts';
import { communityGradient, communityHue } from './community-hue.ts';
import { CommunityTile } from './community-tile.tsx';
import { InviteWaveField } from './invite-wave-field.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'invitesPage.detail.title', defaultMessage: 'Encrypted community invite' },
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
  inviteExpired: { id: 'invitesPage.detail.inviteExpired', defaultMessage: 'Invite expired' },
  joining: { id: 'invitesPage.detail.joining', defaultMessage: 'Joining…' },
  acceptInvite: { id: 'invitesPage.detail.acceptInvite', defaultMessage: 'Accept invite' },
});

export interface InviteDetailProps {
  readonly bundle: InviteBundle;
  readonly communityId: string;
  readonly name: string;
  readonly accepting: boolean;
  readonly onAccept: () => void;
  readonly onDecline: () => void;
  /** Stands in place of the button that accepts. */
  readonly signInSlot?: ReactNode;
}

/** What somebody is invited to, and the two answers. */
export function InviteDetail(props: InviteDetailProps) {
  const { accepting, bundle, communityId, name, onAccept, onDecline, signInSlot } = props;
  const { formatMessage } = useAppIntl();
  const isExpired = useIsExpired(bundle);
  const hue = communityHue(communityId);
  const description = bundle.description?.trim();
  const acceptLabel = isExpired ? MESSAGES.inviteExpired : accepting ? MESSAGES.joining : MESSAGES.acceptInvite;
  return (
    <div className="relative isolate flex min-h-full flex-col">
      <div className="absolute inset-0 -z-10">
        <InviteWaveField hue={hue} />
      </div>
      <header className="flex h-12 flex-none items-center gap-2 border-b border-chrome-divider bg-chrome px-4 touch:h-13">
        <MailOpen aria-hidden />
        <p className="truncate text-base font-semibold">{formatMessage(MESSAGES.title)}</p>
      </header>
      <CommunityStrip hue={hue} />
      <div className="relative isolate mx-auto -mt-12 w-full max-w-2xl px-4 pb-8 sm:px-6">
        <div
          aria-hidden
          className="absolute inset-x-0 top-24 bottom-0 -z-10 bg-background"
          style={{ maskImage: CALM }}
        />
        <CommunityTile
          name={name}
          communityId={communityId}
          icon={bundle.icon}
          className="relative size-24 rounded-lg text-3xl"
        />
        <h1 className="mt-4 text-xl font-semibold break-words">{name}</h1>
        <ul className="mt-1 flex flex-wrap gap-x-2 text-sm text-muted-foreground [&>li+li]:before:me-2 [&>li+li]:before:content-['·']">
          {bundle.relays.length > 0 && (
            <li>
              <RelayList relays={bundle.relays} />
            </li>
          )}
          {isExpired && (
            <li data-tip={formatMessage(MESSAGES.expiredHint)} className="font-medium text-destructive">
              {formatMessage(MESSAGES.expired)}
            </li>
          )}
        </ul>
        {description && <p className="mt-4 text-base break-words whitespace-pre-line">{description}</p>}
        <p className="mt-6 text-sm text-muted-foreground">{formatMessage(MESSAGES.explainer)}</p>
        <div className="mt-4 flex flex-col-reverse gap-2.5 sm:flex-row [&>*]:sm:min-w-40">
          {/* Its own ground lets the waves through. */}
          <div className="cut grid bg-background">
            <Button size="large" disabled={accepting} onClick={onDecline}>
              {formatMessage(MESSAGES.decline)}
            </Button>
          </div>
          {signInSlot ?? (
            <Button variant="primary" size="large" busy={accepting} disabled={isExpired} onClick={onAccept}>
              {formatMessage(acceptLabel)}
            </Button>
          )}
        </div>
      </div>
    </div>
  );
}

/** The waves leave the text alone. */
const CALM = 'radial-gradient(closest-side, black 70%, transparent)';
const FADE = 'linear-gradient(transparent, black 15%, black 40%, transparent)';

const CommunityStrip = ({ hue }: { readonly hue: number }) => (
  <div
    aria-hidden
    className="relative grid h-48 flex-none place-items-center overflow-hidden sm:h-56"
    style={{ backgroundImage: communityGradient(hue), maskImage: FADE }}
  >
    <svg viewBox="0 0 128 128" className="size-60 text-foreground opacity-6">
      <path fill="currentColor" fillRule="evenodd" d={CREST_PATH} />
    </svg>
  </div>
);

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

/** Timers can't wait longer. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** Also once it happens while the invite is looked at. */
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
