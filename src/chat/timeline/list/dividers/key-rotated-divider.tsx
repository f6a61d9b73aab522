'use no memo';

import { KeyRound } from 'lucide-react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Line, RULES } from './dividers.tsx';

const MESSAGES = {
  rotated: { id: 'messageTimeline.keyRotated', defaultMessage: 'New key' },
  rotatedLabel: {
    id: 'messageTimeline.keyRotatedLabel',
    defaultMessage: 'New key. Earlier messages use the old one',
  },
  rotatedTitle: {
    id: 'messageTimeline.keyRotatedTitle',
    defaultMessage: 'The community changed its key here. Only members who stayed can read on.',
  },
};

export function KeyRotatedDivider() {
  const { formatMessage } = useAppIntl();
  return (
    <Line role="separator" aria-label={formatMessage(MESSAGES.rotatedLabel)} className={RULES}>
      <span data-tip={formatMessage(MESSAGES.rotatedTitle)} className="flex items-center gap-1.5 text-warning">
        <KeyRound aria-hidden className="size-3.5 stroke-2" />
        {formatMessage(MESSAGES.rotated)}
      </span>
    </Line>
  );
}
