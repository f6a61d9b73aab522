import { Ban, ShieldCheck } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { copyText } from '#src/core/media/clipboard.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { passFocusOn } from '#src/shell/ui/focus/pass-focus-on.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useQuestion } from '#src/shell/ui/overlays/use-question.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { openDoor } from '#src/community/admin/invites/open-door.ts';
import { makerOfLink } from '#src/community/protocol/rules/invite-registries.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useModeration } from '../actions/use-moderation.ts';
import { DOOR_CLOSES } from '../invites/door-closes.ts';
import { useNameOf } from '../members/member-list-item.tsx';
import type { TimeTraveler } from './find-time-travelers.ts';
import { describeAttempts, type SuspiciousActor } from './suspicious-actors.ts';
import { formatAheadDuration, timeTravelerRank } from './time-traveler-texts.ts';
import { type ControlPlaneWatchdog, useControlPlaneWatchdog } from './use-control-plane-watchdog.ts';
import { useTimeTravelers } from './use-time-travelers.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'suspiciousActivityView.title', defaultMessage: 'Suspicious activity' },
  allClear: {
    id: 'suspiciousActivityView.allClear',
    defaultMessage:
      'All clear. Members acting without permission, or arriving from the future with a badly wrong clock, show up here.',
  },
  flooded1: {
    id: 'suspiciousActivityView.flooded1',
    defaultMessage:
      "This community's history has grown so large we can no longer read all of it. That takes deliberate effort, and only a member can do it, so someone here is burying it on purpose.",
  },
  flooded2: {
    id: 'suspiciousActivityView.flooded2',
    defaultMessage:
      "Until it is cleared up, roles and bans may be out of date on new devices, and we cannot say for certain who is responsible. Changing the community's keys is what stops it, but only once they have been removed, so it is worth closing the community to new joins and reviewing anyone who joined recently or has never spoken.",
  },
  junk1: {
    id: 'suspiciousActivityView.junk1',
    defaultMessage:
      'Someone inside this community is flooding it with junk. They can only do that because they are a member: the events are signed with a key every member shares, which is also why there is no way to tell which of them it is.',
  },
  junk2: {
    id: 'suspiciousActivityView.junk2',
    defaultMessage:
      "Changing the community's keys is what stops it, but only once they have been removed. It is worth closing the community to new joins first, then reviewing anyone who joined recently, has never spoken, or you already had doubts about.",
  },
  actorsIntro: {
    id: 'suspiciousActivityView.actorsIntro',
    defaultMessage:
      '{count, plural, one {Someone is trying to perform admin actions in this community without permission. What should we do about them?} other {# people are trying to perform admin actions in this community without permission. What should we do about them?}}',
  },
  unreadableWithActors: {
    id: 'suspiciousActivityView.unreadableWithActors',
    defaultMessage:
      "Also seen: <b>{count} unreadable events</b>, slowing everyone's sync. These can't be traced to anyone, so banning the member above may not stop them. It is worth removing anyone else you don't trust, especially members who joined recently or have never spoken.",
  },
  unreadable: {
    id: 'suspiciousActivityView.unreadable',
    defaultMessage: "Also seen: <b>{count} unreadable events</b>, slowing everyone's sync.",
  },
  understood: { id: 'suspiciousActivityView.understood', defaultMessage: 'Understood' },
  ignore: { id: 'suspiciousActivityView.ignore', defaultMessage: 'Ignore for now' },
  travelers: {
    id: 'suspiciousActivityView.travelers',
    defaultMessage: '{count, plural, one {Time traveler detected} other {# time travelers detected}}',
  },
  travelersHint: {
    id: 'suspiciousActivityView.travelersHint',
    defaultMessage:
      'Messages dated in the future stay hidden until their timestamp comes around. Usually a wrong device clock, but if one is being used to jump the timeline, kick or ban.',
  },
});
const PEOPLE = messageDescriptorMap({
  actor: {
    id: 'suspiciousActivityView.actor',
    defaultMessage: '<b>{name}</b> is not an admin here, but has tried to make <b>{attempts}</b>.',
  },
  actorHint: {
    id: 'suspiciousActivityView.actorHint',
    defaultMessage:
      "None of it worked, so nothing in the community has actually changed. Banning them also changes the community's keys, so they lose access rather than just being silenced.",
  },
  banLockOut: { id: 'suspiciousActivityView.banLockOut', defaultMessage: 'Ban and lock them out' },
  alreadyBanned: { id: 'suspiciousActivityView.alreadyBanned', defaultMessage: 'Already banned' },
  ahead: {
    id: 'suspiciousActivityView.ahead',
    defaultMessage: 'Broadcasting from <b>{ahead}</b> ahead of you.',
  },
  aheadMany: {
    id: 'suspiciousActivityView.aheadMany',
    defaultMessage: 'Broadcasting from <b>{ahead}</b> ahead of you ({count} messages).',
  },
  copyNpub: { id: 'suspiciousActivityView.copyNpub', defaultMessage: 'Copy profile ID' },
  copiedNpub: { id: 'suspiciousActivityView.copiedNpub', defaultMessage: 'Copied their profile ID' },
  copyFailed: { id: 'suspiciousActivityView.copyFailed', defaultMessage: "Couldn't copy" },
  kick: { id: 'suspiciousActivityView.kick', defaultMessage: 'Kick' },
  kicked: { id: 'suspiciousActivityView.kicked', defaultMessage: 'Member kicked' },
  kickFailed: { id: 'suspiciousActivityView.kickFailed', defaultMessage: "Couldn't kick them" },
  ban: { id: 'suspiciousActivityView.ban', defaultMessage: 'Ban' },
  askBan: { id: 'suspiciousActivityView.askBan', defaultMessage: 'Ban {name}?' },
  askBanHint: {
    id: 'suspiciousActivityView.askBanHint',
    defaultMessage: "They lose access to this community. Its keys are changed, so they can't read what comes next.",
  },
  banned: { id: 'suspiciousActivityView.banned', defaultMessage: 'Member banned' },
  bannedRekeyed: {
    id: 'suspiciousActivityView.bannedRekeyed',
    defaultMessage: "The community's keys were changed, so they no longer have access.",
  },
  bannedSilenced: {
    id: 'suspiciousActivityView.bannedSilenced',
    defaultMessage: 'They can no longer act in this community.',
  },
  banFailed: { id: 'suspiciousActivityView.banFailed', defaultMessage: "Couldn't remove them" },
});

const bold = (parts: ReactNode[]) => <b>{parts}</b>;

/** Lists suspicious activity in the community, with actions against it. */
export function SuspiciousActivityView() {
  const { formatMessage } = useAppIntl();
  const { community, control } = useCommunityPage();
  const watchdog = useControlPlaneWatchdog(community, control);
  const travelers = useTimeTravelers();
  const actions = useRemoval();
  const isClear = !watchdog.alert && travelers.length === 0;
  return (
    <ScrollArea aria-label={formatMessage(MESSAGES.title)} className="flex min-h-0 flex-1 flex-col p-4 swipes:p-3">
      <div className={cn('flex w-full flex-1 flex-col gap-8', !isClear && 'max-w-2xl')}>
        <h2 className="sr-only">{formatMessage(MESSAGES.title)}</h2>
        {isClear && <EmptyState icon={<ShieldCheck />}>{formatMessage(MESSAGES.allClear)}</EmptyState>}
        {watchdog.alert && <ControlPlaneSection watchdog={watchdog} actions={actions} />}
        {travelers.length > 0 && (
          <section className="grid gap-3">
            <h3 className="font-semibold">{formatMessage(MESSAGES.travelers, { count: travelers.length })}</h3>
            <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.travelersHint)}</p>
            {travelers.map((traveler) => (
              <TimeTravelerRow key={traveler.author} traveler={traveler} actions={actions} />
            ))}
          </section>
        )}
      </div>
      {actions.question}
    </ScrollArea>
  );
}

interface ControlPlaneSectionProps {
  readonly watchdog: ControlPlaneWatchdog;
  readonly actions: Removal;
}

function ControlPlaneSection({ actions, watchdog }: ControlPlaneSectionProps) {
  const { formatMessage } = useAppIntl();
  const { actors, dismiss, flooded, unreadable } = watchdog;
  const hasActors = actors.length > 0;
  const intro = () => {
    if (flooded) return [formatMessage(MESSAGES.flooded1), formatMessage(MESSAGES.flooded2)];
    if (!hasActors) return [formatMessage(MESSAGES.junk1), formatMessage(MESSAGES.junk2)];
    return [formatMessage(MESSAGES.actorsIntro, { count: actors.length })];
  };
  return (
    <section ref={passFocusOn} className="grid gap-3">
      {intro().map((text) => (
        <p key={text}>{text}</p>
      ))}
      {actors.map((actor) => (
        <SuspiciousActorRow key={actor.author} actor={actor} actions={actions} />
      ))}
      {unreadable > 0 && (
        <p>
          <AppMessage
            {...(hasActors ? MESSAGES.unreadableWithActors : MESSAGES.unreadable)}
            values={{ count: unreadable, b: bold }}
          />
        </p>
      )}
      <Button className="justify-self-start" onClick={dismiss}>
        {formatMessage(hasActors ? MESSAGES.ignore : MESSAGES.understood)}
      </Button>
    </section>
  );
}

function SuspiciousActorRow({ actions, actor }: { readonly actor: SuspiciousActor; readonly actions: Removal }) {
  const { formatMessage } = useAppIntl();
  const { attempts, author, banned } = actor;
  const name = useNameOf(author);
  const values = { name: <UserName key="name" pubkey={author} />, attempts: describeAttempts(attempts), b: bold };
  return (
    <article ref={passFocusOn} className="grid gap-2 rounded-sm bg-destructive/8 px-4 py-3">
      <p className="flex items-start gap-2.5">
        <PersonAvatar pubkey={author} className="size-8" />
        <span className="min-w-0 self-center wrap-anywhere">
          <AppMessage {...PEOPLE.actor} values={values} />
        </span>
      </p>
      <p className="text-sm text-muted-foreground">{formatMessage(PEOPLE.actorHint)}</p>
      <Button
        variant="destructive"
        className="justify-self-start"
        disabled={banned}
        busy={actions.busy === author}
        onClick={() => void actions.ban(author, name)}
      >
        {formatMessage(banned ? PEOPLE.alreadyBanned : PEOPLE.banLockOut)}
      </Button>
    </article>
  );
}

function TimeTravelerRow({ actions, traveler }: { readonly traveler: TimeTraveler; readonly actions: Removal }) {
  const { formatMessage } = useAppIntl();
  const { aheadMs, author, count, sample } = traveler;
  const name = useNameOf(author);
  const isBusy = actions.busy === author;
  const copyNpub = () =>
    copyText(safeNpubEncode(author) ?? author).then(
      () => toast({ title: formatMessage(PEOPLE.copiedNpub) }),
      () => toast({ title: formatMessage(PEOPLE.copyFailed), variant: 'destructive' }),
    );
  return (
    <article ref={passFocusOn} className="grid gap-2 rounded-sm bg-wash px-4 py-3">
      <p className="flex flex-wrap items-center gap-2">
        <PersonAvatar pubkey={author} className="size-8" />
        <strong>
          <UserName pubkey={author} />
        </strong>
        <Pill>{timeTravelerRank(aheadMs)}</Pill>
      </p>
      <p className="text-sm">
        <AppMessage
          {...(count > 1 ? PEOPLE.aheadMany : PEOPLE.ahead)}
          values={{ ahead: formatAheadDuration(aheadMs), count, b: bold }}
        />
      </p>
      {sample && <p className="text-sm wrap-anywhere text-muted-foreground">“{sample}”</p>}
      <p className="flex flex-wrap gap-2">
        <Button size="small" disabled={isBusy} onClick={() => void copyNpub()}>
          {formatMessage(PEOPLE.copyNpub)}
        </Button>
        {actions.canKick(author) && (
          <Button size="small" disabled={isBusy} onClick={() => void actions.kick(author)}>
            {formatMessage(PEOPLE.kick)}
          </Button>
        )}
        {actions.canBan(author) && (
          <Button size="small" variant="destructive" busy={isBusy} onClick={() => void actions.ban(author, name)}>
            {formatMessage(PEOPLE.ban)}
          </Button>
        )}
      </p>
    </article>
  );
}

type Removal = ReturnType<typeof useRemoval>;

/** Kicks or bans a suspicious member and reports the result. */
function useRemoval() {
  const { formatMessage } = useAppIntl();
  const { community, control, members } = useCommunityPage();
  const moderation = useModeration(community, members);
  const [busy, setBusy] = useState<Pubkey>();
  const [ask, question] = useQuestion();
  const closesDoor = control !== undefined && makerOfLink(control, openDoor()) !== undefined;
  const consequences = [PEOPLE.askBanHint, ...(closesDoor ? [DOOR_CLOSES] : [])].map((text) => formatMessage(text));
  const run = async (target: Pubkey, failure: string, act: () => Promise<void>) => {
    setBusy(target);
    try {
      await act();
    } catch (error) {
      toastFailure(failure, error);
    }
    setBusy(undefined);
  };
  return {
    busy,
    question,
    canBan: moderation.canBan,
    canKick: moderation.canKick,
    ban: async (target: Pubkey, name: string) => {
      const wantsIt = await ask({
        tone: 'destructive',
        icon: <Ban />,
        title: formatMessage(PEOPLE.askBan, { name }),
        description: consequences.join(' '),
        confirmLabel: formatMessage(PEOPLE.ban),
      });
      if (!wantsIt) return;
      await run(target, formatMessage(PEOPLE.banFailed), async () => {
        const { rekeyed } = await moderation.ban({ target, forceRotate: true });
        const description = formatMessage(rekeyed ? PEOPLE.bannedRekeyed : PEOPLE.bannedSilenced);
        toast({ title: formatMessage(PEOPLE.banned), description });
      });
    },
    kick: async (target: Pubkey) =>
      run(target, formatMessage(PEOPLE.kickFailed), async () => {
        await moderation.kick({ target });
        toast({ title: formatMessage(PEOPLE.kicked) });
      }),
  };
}
