import { Calendar, ChevronDown } from 'lucide-react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { PULSE_PERIODS, type PulsePeriod } from '../figures/periods.ts';
import { PULSE_MESSAGES } from '../pulse-messages.ts';

export interface PeriodPickerProps {
  readonly period: PulsePeriod;
  readonly onPeriodChange: (period: PulsePeriod) => void;
}

export function PeriodPicker({ onPeriodChange, period }: PeriodPickerProps) {
  const { formatMessage } = useAppIntl();
  const name = formatMessage(PULSE_MESSAGES[period]);
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          size="small"
          icon={<Calendar className="size-4" />}
          aria-label={`${formatMessage(PULSE_MESSAGES.period)}: ${name}`}
        >
          {name}
          <ChevronDown className="size-3.5 stroke-2" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuRadioGroup value={period} onValueChange={(value) => onPeriodChange(value as PulsePeriod)}>
          {PULSE_PERIODS.map((each) => (
            <DropdownMenuRadioItem key={each} value={each}>
              {formatMessage(PULSE_MESSAGES[each])}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
