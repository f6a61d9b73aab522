import { useState, type ReactNode } from 'react';
import { APP_NAME } from '#src/core/config/build-config.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SarvikCrest } from '#src/shell/ui/brand/crest.tsx';
import { useExitLog } from '#src/shell/ui/brand/exit-log.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { WizardShell, WizardStep } from '#src/shell/ui/panes/wizard-shell.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { SignupTerms } from '../pages/signup-terms.tsx';
import { TermsGate } from '../pages/terms-gate.tsx';
import { AndroidSignerOptions } from './android-signer-options.tsx';
import { ExtensionLogin, hasExtension, type Attempt } from './extension-login.tsx';
import { KeyForm } from './key-form.tsx';
import { ReturnHint, SignerLink } from './signer-link.tsx';
import { useSignerHandshake, type SignerHandshake } from './use-signer-handshake.ts';

const MESSAGES = messageDescriptorMap({
  joinTitle: { id: 'loginScreen.joinTitle', defaultMessage: 'join {app}' },
  joinDescription: {
    id: 'loginScreen.joinDescription',
    defaultMessage: 'Create a new account, or log in with a key you already have.',
  },
  logInTitle: { id: 'loginScreen.logInTitle', defaultMessage: 'log in' },
  createAccount: { id: 'loginScreen.createAccount', defaultMessage: 'Create account' },
  orLogIn: { id: 'loginScreen.orLogIn', defaultMessage: 'or log in' },
  or: { id: 'loginScreen.or', defaultMessage: 'or' },
  awaitingConnect: { id: 'loginScreen.awaitingConnect', defaultMessage: 'Waiting for signer connection…' },
  gettingPublicKey: { id: 'loginScreen.gettingPublicKey', defaultMessage: 'Getting public key…' },
});

export interface LoginScreenProps {
  readonly isOpen: boolean;
  readonly onClose: () => void;
  /** Called before `onClose`. */
  readonly onLogin: () => void;
  /** If given, the screen offers to create an account first. */
  readonly onSignupClick?: (() => void) | undefined;
}

/**
 * All ways to log in, covering the whole window. Each opening starts from the beginning. Closing it cancels a running
 * login.
 */
export function LoginScreen({ isOpen, ...props }: LoginScreenProps) {
  // Adding an account makes the current one exit, which has its own screen.
  const isLeaving = useExitLog() !== undefined;
  return isOpen && !isLeaving && <OpenLoginScreen {...props} />;
}

function OpenLoginScreen({ onClose, onLogin, onSignupClick }: Omit<LoginScreenProps, 'isOpen'>) {
  const { formatMessage } = useAppIntl();
  const [isPhone] = useState(() => /Android|iPhone|iPad|iPod/.test(navigator.userAgent));
  const [shown, setShown] = useState<'form' | 'link' | 'app'>('form');
  const [running, setRunning] = useState<'extension' | 'key'>();
  const finish = () => {
    onLogin();
    onClose();
  };
  const { handshake, begin, reset } = useSignerHandshake(finish, isPhone);
  const attemptWith =
    (login: typeof running): Attempt =>
    async (logIn) => {
      setRunning(login);
      try {
        await logIn();
        finish();
      } finally {
        setRunning(undefined);
      }
    };
  const connectSigner = () => {
    begin();
    setShown('link');
  };
  const openSignerApp = () => {
    const link = begin();
    setShown(isPhone ? 'app' : 'link');
    window.location.assign(link);
  };
  const backToForm = () => {
    reset();
    setShown('form');
  };

  const view = viewOf(handshake, shown);
  const isJoining = onSignupClick !== undefined && view === 'form';
  const createAccount = () => {
    onClose();
    onSignupClick?.();
  };
  const title = isJoining
    ? formatMessage(MESSAGES.joinTitle, { app: APP_NAME.toLowerCase() })
    : formatMessage(MESSAGES.logInTitle);
  return (
    <WizardShell index={0} total={0} stepKey={view} zClassName="z-255" onClose={onClose}>
      <TermsGate>
        <WizardStep
          glyph={<SarvikCrest size={64} />}
          title={title}
          description={isJoining && formatMessage(MESSAGES.joinDescription)}
        >
          {view === 'form' && (
            <>
              {isJoining && (
                <>
                  <Button variant="primary" size="large" onClick={createAccount}>
                    {formatMessage(MESSAGES.createAccount)}
                  </Button>
                  <Divider>{formatMessage(MESSAGES.orLogIn)}</Divider>
                </>
              )}
              <AndroidSignerOptions onLogin={finish} />
              {hasExtension() && (
                <>
                  <ExtensionLogin
                    busy={running === 'extension'}
                    disabled={running === 'key'}
                    variant={isJoining ? 'secondary' : 'primary'}
                    attempt={attemptWith('extension')}
                  />
                  <Divider>{formatMessage(MESSAGES.or)}</Divider>
                </>
              )}
              <KeyForm
                busy={running === 'key'}
                disabled={running === 'extension'}
                variant={isJoining || hasExtension() ? 'secondary' : 'primary'}
                attempt={attemptWith('key')}
                onConnectSigner={connectSigner}
                onOpenSignerApp={openSignerApp}
              />
              <SignupTerms action={isJoining ? 'continue' : 'login'} />
            </>
          )}
          {view === 'link' && handshake.status === 'running' && (
            <>
              <SignerLink link={handshake.link} />
              <ReturnHint />
              <Button variant="ghost" onClick={backToForm}>
                {formatMessage(COMMON_MESSAGES.back)}
              </Button>
            </>
          )}
          {view === 'progress' && (
            <>
              <p role="status" className="flex items-center justify-center gap-2 py-6">
                <Spinner />
                {formatMessage(isSignerFound(handshake) ? MESSAGES.gettingPublicKey : MESSAGES.awaitingConnect)}
              </p>
              {!isSignerFound(handshake) && <ReturnHint />}
              <Button variant="ghost" onClick={backToForm}>
                {formatMessage(COMMON_MESSAGES.cancel)}
              </Button>
            </>
          )}
          {view === 'error' && handshake.status === 'failed' && (
            <>
              <ErrorLine className="justify-center">{handshake.message}</ErrorLine>
              <Button size="large" onClick={backToForm}>
                {formatMessage(COMMON_MESSAGES.tryAgain)}
              </Button>
            </>
          )}
        </WizardStep>
      </TermsGate>
    </WizardShell>
  );
}

const isSignerFound = (handshake: SignerHandshake): boolean =>
  handshake.status === 'running' && handshake.phase === 'getting-public-key';

function viewOf(handshake: SignerHandshake, shown: 'form' | 'link' | 'app'): 'form' | 'link' | 'progress' | 'error' {
  if (handshake.status === 'failed') return 'error';
  if (isSignerFound(handshake)) return 'progress';
  return shown === 'app' ? 'progress' : shown;
}

function Divider({ children }: { readonly children: ReactNode }) {
  return (
    <div className="flex items-center gap-3 text-sm text-muted-foreground before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line">
      {children}
    </div>
  );
}
