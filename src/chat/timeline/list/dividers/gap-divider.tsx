'use no memo';

import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { Line, RULES } from './dividers.tsx';

const LOADING = { id: 'messageTimeline.loadingMissing', defaultMessage: 'Loading missing messages…' };

export function GapDivider() {
  const { formatMessage } = useAppIntl();
  return (
    <Line className={RULES}>
      <span className="flex items-center gap-1.5">
        <Spinner className="size-3.5 stroke-2" />
        {formatMessage(LOADING)}
      </span>
    </Line>
  );
}
