'use no memo';

import { useState, type ReactNode, type SyntheticEvent } from 'react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';

const REVEAL = messageDescriptor({ id: 'spoiler.reveal', defaultMessage: 'Reveal spoiler' });

/** Text that is hidden until the reader presses it. The first press only reveals it; links inside work afterwards. */
export function Spoiler({ children }: { readonly children: ReactNode }) {
  const { formatMessage } = useAppIntl();
  const [isRevealed, setIsRevealed] = useState(false);
  if (isRevealed) {
    return (
      // Keeps the focus, so that the Tab key continues from here.
      <span tabIndex={-1} className="rounded-xs bg-wash-2 outline-none">
        {children}
      </span>
    );
  }
  const reveal = (event: SyntheticEvent) => {
    event.preventDefault();
    event.stopPropagation();
    setIsRevealed(true);
  };
  return (
    <span
      role="button"
      tabIndex={0}
      aria-label={formatMessage(REVEAL)}
      className="cursor-pointer rounded-xs bg-wash-3 select-none hover:bg-wash-2 box-decoration-clone forced-colors:outline-1 forced-colors:outline-dashed"
      onClickCapture={reveal}
      onKeyDown={(event) => (event.key === 'Enter' || event.key === ' ') && reveal(event)}
    >
      <span className="invisible">{children}</span>
    </span>
  );
}
