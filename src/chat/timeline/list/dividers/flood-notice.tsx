'use no memo';

import { CirclePause, ListCollapse, SlidersVertical, UserLock } from 'lucide-react';
import { useContext } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SettingsOverlayContext } from '#src/shell/routes/overlays.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Line, RULES } from './dividers.tsx';

const REASONS = {
  paused: {
    Icon: CirclePause,
    label: {
      id: 'messageTimeline.flood.paused',
      defaultMessage: '{count, plural, one {# message} other {# messages}} sent while the community was paused',
    },
    title: {
      id: 'messageTimeline.flood.pausedTitle',
      defaultMessage: 'Posted after a moderator paused the community. Nothing was removed.',
    },
    hide: { id: 'messageTimeline.flood.hidePaused', defaultMessage: 'Hide messages sent while paused' },
  },
  ruled: {
    Icon: UserLock,
    label: {
      id: 'messageTimeline.flood.ruled',
      defaultMessage: "{count, plural, one {# message} other {# messages}} from members who can't post here",
    },
    title: {
      id: 'messageTimeline.flood.ruledTitle',
      defaultMessage:
        "Posted by someone this channel's permissions or a timeout don't let post here. Nothing was removed.",
    },
    hide: { id: 'messageTimeline.flood.hideRuled', defaultMessage: 'Hide these messages' },
  },
  doubtful: {
    Icon: UserLock,
    label: {
      id: 'messageTimeline.flood.doubtful',
      defaultMessage:
        '{count, plural, one {# message} other {# messages}} written under old keys by people whom nobody here knows',
    },
    title: {
      id: 'messageTimeline.flood.doubtfulTitle',
      defaultMessage: 'Banned people can still write there, under any name and with any date. Nothing was removed.',
    },
    hide: { id: 'messageTimeline.flood.hideRuled', defaultMessage: 'Hide these messages' },
  },
  flood: {
    Icon: ListCollapse,
    label: {
      id: 'messageTimeline.flood.similar',
      defaultMessage:
        '{count, plural, one {# similar message} other {# similar messages}} from {authors, plural, one {# account} other {# accounts}}',
    },
    title: {
      id: 'messageTimeline.flood.similarTitle',
      defaultMessage: 'Several accounts posted near-identical messages at once. Nothing was removed.',
    },
    hide: { id: 'messageTimeline.flood.hideSimilar', defaultMessage: 'Hide similar messages' },
  },
};
const FOLD_TITLE = { id: 'messageTimeline.flood.foldTitle', defaultMessage: 'Fold these back up' };
const SETTINGS = { id: 'messageTimeline.flood.settings', defaultMessage: 'Spam filtering settings' };

export interface FloodNoticeProps {
  /** The number of folded messages. */
  readonly count: number;
  /** The number of their different authors. */
  readonly authors: number;
  readonly reason: keyof typeof REASONS;
  readonly expanded: boolean;
  readonly onToggle: () => void;
}

/** Replaces folded messages, and expands them. */
export function FloodNotice({ count, authors, reason, expanded, onToggle }: FloodNoticeProps) {
  const { formatMessage } = useAppIntl();
  const settings = useContext(SettingsOverlayContext);
  const { Icon, label, title, hide } = REASONS[reason];
  return (
    <Line className={RULES}>
      <button
        type="button"
        aria-expanded={expanded}
        data-tip={formatMessage(expanded ? FOLD_TITLE : title)}
        className="flex min-h-6 items-center gap-1.5 text-start hover:text-foreground touch:min-h-11"
        onClick={onToggle}
      >
        <Icon aria-hidden className="size-3.5 stroke-2" />
        {expanded ? formatMessage(hide) : formatMessage(label, { count, authors })}
      </button>
      {reason === 'flood' && (
        <IconButton
          label={formatMessage(SETTINGS)}
          className="-mx-1 size-6 touch:size-11 [&>.lucide]:size-3.5"
          onClick={() => settings.show('spam-filter')}
        >
          <SlidersVertical aria-hidden />
        </IconButton>
      )}
    </Line>
  );
}
