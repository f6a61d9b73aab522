import * as DialogPrimitive from 'radix-ui/dialog';
import { useId, useState, type ReactNode } from 'react';
import { needsTermsAcceptance } from '#src/core/config/platform.ts';
import { writeLocal } from '#src/core/local-storage.ts';
import { TERMS_ACCEPTED_KEY } from '#src/core/names/storage-keys.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Checkbox } from '#src/shell/ui/inputs/checkbox.tsx';
import { TermsLink } from './terms-link.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'termsGate.title', defaultMessage: 'before you start' },
  body: {
    id: 'termsGate.body',
    defaultMessage:
      'There is no tolerance for objectionable content or abusive users. You can report messages, block people and filter words, and reports sent to support are acted on within 24 hours.',
  },
  agree: { id: 'termsGate.agree', defaultMessage: 'I agree to the <link>Terms of Service</link>.' },
  continue: { id: 'termsGate.continue', defaultMessage: 'Continue' },
});

export interface TermsGateProps {
  readonly children?: ReactNode;
  readonly onAccepted?: () => void;
}

/** For use in a wizard. In the iOS app, the children appear only after the terms have been accepted on this device. */
export function TermsGate({ children, onAccepted }: TermsGateProps) {
  const { formatMessage } = useAppIntl();
  const [isAccepted, setIsAccepted] = useState(() => !needsTermsAcceptance());
  const [isTicked, setIsTicked] = useState(false);
  const boxId = useId();
  if (isAccepted) return children;
  const accept = () => {
    writeLocal(TERMS_ACCEPTED_KEY, '1');
    setIsAccepted(true);
    onAccepted?.();
  };
  return (
    <div className="grid justify-items-center">
      <DialogPrimitive.Title className="chrome-title text-center text-xl">
        {formatMessage(MESSAGES.title)}
      </DialogPrimitive.Title>
      <p className="mt-1 text-center text-balance text-muted-foreground">{formatMessage(MESSAGES.body)}</p>
      <div className="mt-7 mb-5 flex items-center gap-2.5">
        <Checkbox id={boxId} checked={isTicked} onCheckedChange={(checked) => setIsTicked(checked === true)} />
        <label htmlFor={boxId}>
          <AppMessage {...MESSAGES.agree} values={{ link: (parts) => <TermsLink>{parts}</TermsLink> }} />
        </label>
      </div>
      <Button variant="primary" size="large" className="w-full" disabled={!isTicked} onClick={accept}>
        {formatMessage(MESSAGES.continue)}
      </Button>
    </div>
  );
}
