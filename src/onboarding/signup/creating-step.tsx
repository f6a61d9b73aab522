import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import { SecretKeyCrest } from '#src/shell/ui/brand/crest.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { WizardStep } from '#src/shell/ui/panes/wizard-shell.tsx';

const MESSAGES = messageDescriptorMap({
  creating: { id: 'signupSteps.creatingTitle', defaultMessage: 'creating your account…' },
  failedTitle: { id: 'signupSteps.createFailedTitle', defaultMessage: "couldn't create your account" },
  failedBody: {
    id: 'signupSteps.createFailedBody',
    defaultMessage: "It couldn't be saved to this device. Nothing was lost; try again.",
  },
});

export interface CreatingStepProps {
  readonly failed: boolean;
  readonly onRetry: () => void;
}

/** Usually takes just a moment, so nothing is shown at first. */
export function CreatingStep({ failed, onRetry }: CreatingStepProps) {
  const { formatMessage } = useAppIntl();
  const isSlow = useDelayedFlag(!failed, 300);
  return (
    <div className={failed || isSlow ? undefined : 'invisible'}>
      <WizardStep
        glyph={<SecretKeyCrest size={96} />}
        title={formatMessage(failed ? MESSAGES.failedTitle : MESSAGES.creating)}
        description={failed && formatMessage(MESSAGES.failedBody)}
      >
        {failed && (
          <Button variant="primary" size="large" onClick={onRetry}>
            {formatMessage(COMMON_MESSAGES.tryAgain)}
          </Button>
        )}
      </WizardStep>
    </div>
  );
}
