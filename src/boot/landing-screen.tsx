import type { ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { BrandAnimationStyles } from '#src/shell/ui/brand/brand-animation-styles.tsx';
import { BrandMark } from '#src/shell/ui/brand/brand-mark.tsx';
import { SarvikCrest } from '#src/shell/ui/brand/crest.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { CONFIGURED_APPLY_ADDRESS } from '#src/shell/routes/deployment-links.ts';
import { Alert } from '#src/shell/ui/status/alert.tsx';
import { LandingGlow } from './landing-glow.tsx';
import { LanguageSwitch } from './language-switch.tsx';

const MESSAGES = messageDescriptorMap({
  tagline: { id: 'ostrel.tagline', defaultMessage: 'A place for our conversations' },
  welcome: {
    id: 'ostrel.welcome',
    defaultMessage: "A shared feed, channels and voice. OSTREL's people and conversations in one place.",
  },
  enter: { id: 'ostrel.enter', defaultMessage: 'Enter OSTREL' },
  nostrAccount: { id: 'ostrel.anyAccount', defaultMessage: 'With your Nostr account, or a new one' },
  apply: { id: 'apply.landing.apply', defaultMessage: 'Apply' },
  signIn: { id: 'apply.landing.signIn', defaultMessage: 'Sign in' },
});

export interface LandingScreenProps {
  readonly onJoin: () => void;
  /** Undefined where no account can be created. */
  readonly onApply: (() => void) | undefined;
  /** The address of the community's application form; empty when it has none. */
  readonly applyAddress?: string | undefined;
  /** A link to the rules of that community. */
  readonly rules?: ReactNode;
  /** Why the last action failed. */
  readonly problem?: string | undefined;
}

export function LandingScreen(props: LandingScreenProps) {
  const { applyAddress = CONFIGURED_APPLY_ADDRESS, onApply, onJoin, problem, rules } = props;
  const { formatMessage } = useAppIntl();
  const large = { size: 'large', className: 'w-full' } as const;
  return (
    <>
      <LandingGlow />
      <BrandAnimationStyles />
      <div className="m-auto grid w-full max-w-96 grid-cols-1 justify-items-center px-6 py-8">
        <SarvikCrest size={88} className="mb-6" />
        <BrandMark tagline={formatMessage(MESSAGES.tagline)} />
        {applyAddress ? (
          <>
            <div className="mt-10 grid w-full gap-2.5">
              {onApply && (
                <Button variant="primary" {...large} onClick={onApply}>
                  {formatMessage(MESSAGES.apply)}
                </Button>
              )}
              <Button variant={onApply ? 'secondary' : 'primary'} {...large} onClick={onJoin}>
                {formatMessage(MESSAGES.signIn)}
              </Button>
            </div>
            <div className="mt-4 flex w-full items-center justify-between">
              <span className="-ms-2.5 touch:-ms-3.5">{rules}</span>
              <LanguageSwitch />
            </div>
          </>
        ) : (
          <>
            <p className="mt-6 mb-8 text-center text-base text-balance">{formatMessage(MESSAGES.welcome)}</p>
            <Button variant="primary" {...large} onClick={onJoin}>
              {formatMessage(MESSAGES.enter)}
            </Button>
            <p className="mt-3 text-sm text-muted-foreground">{formatMessage(MESSAGES.nostrAccount)}</p>
          </>
        )}
        {problem && (
          <Alert variant="destructive" className="mt-6 w-full">
            {problem}
          </Alert>
        )}
      </div>
    </>
  );
}
