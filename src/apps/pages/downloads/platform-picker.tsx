import { useId } from 'react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { ReleaseOs } from '#src/shell/updates/app-releases.ts';
import { RadioButton } from '#src/shell/ui/inputs/radio-button.tsx';
import { PLATFORMS } from './platforms.ts';

const PLATFORM = messageDescriptor({ id: 'downloadsPage.platform', defaultMessage: 'Platform' });

interface PlatformPickerProps {
  readonly value: ReleaseOs;
  readonly onChange: (os: ReleaseOs) => void;
}

export function PlatformPicker({ onChange, value }: PlatformPickerProps) {
  const { formatMessage } = useAppIntl();
  const name = useId();
  return (
    <div role="radiogroup" aria-label={formatMessage(PLATFORM)} className="grid grid-cols-5 gap-1 sm:gap-2">
      {PLATFORMS.map(({ Mark, name: platform, os, short }) => (
        <RadioButton
          key={os}
          name={name}
          aria-label={platform}
          checked={os === value}
          className="h-auto! min-w-0 flex-col gap-1! px-0! py-2.5 text-2xs sm:text-sm"
          onChange={() => onChange(os)}
        >
          <Mark className="size-6" />
          <span aria-hidden>{short}</span>
        </RadioButton>
      ))}
    </div>
  );
}
